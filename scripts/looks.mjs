// npm run looks draws every screen on contact sheets. Names select states or screens: npm run looks -- fresh mail
import { join } from "node:path";
import { ensurePages, pagesFolder } from "./pages.mjs";
import { ensureDependencies, nodeProgram, root, run } from "./setup.mjs";
import { ensureTestPackages } from "./systemPackages.mjs";

ensureDependencies();
ensureTestPackages();
await ensurePages();
const env = { TAVO_TEST_PAGES: pagesFolder, ...process.env };
process.exit(run(nodeProgram, [join(root, "e2e", "looks", "main.ts"), ...process.argv.slice(2)], { env }));
