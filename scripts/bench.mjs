// npm run bench: every benchmark, or those whose names are given: npm run bench -- api
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { ensurePages } from "./pages.mjs";
import { ensureDependencies, nodeProgram, root, run, say } from "./setup.mjs";
import { ensureTestPackages } from "./systemPackages.mjs";

ensureDependencies();
ensureTestPackages();
ensurePages();
const wanted = process.argv.slice(2);
const names = readdirSync(join(root, "bench")).filter((name) => name.endsWith(".bench.ts"));
let failed = 0;
for (const name of names.filter(
  (each) => wanted.length === 0 || wanted.some((part) => each.includes(part)),
)) {
  say(`\n${name.replace(".bench.ts", "")}`);
  failed |= run(nodeProgram, [join(root, "bench", name)]);
}
process.exit(failed);
