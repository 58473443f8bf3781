// npm run check: types, lint and format, dead code.
import { ensureDependencies, runTool } from "./setup.mjs";

ensureDependencies();
const types = runTool("typescript/bin/tsc", ["-b"]);
const lint = runTool("@biomejs/biome/bin/biome", ["check", "--error-on-warnings", ...process.argv.slice(2)]);
const deadCode = runTool("knip/bin/knip.js", []);
process.exit(types || lint || deadCode);
