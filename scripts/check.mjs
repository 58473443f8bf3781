// npm run check: types, lint and format, the floors of imports, words for tools, dead code.
import { ensureDependencies, nodeProgram, run, runTool } from "./setup.mjs";

ensureDependencies();
const types = runTool("typescript/bin/tsc", ["-b"]);
const lint = runTool("@biomejs/biome/bin/biome", ["check", "--error-on-warnings", ...process.argv.slice(2)]);
const imports = run(nodeProgram, ["scripts/checkImports.mjs"]);
const words = run(nodeProgram, ["scripts/checkToolFaces.mjs"]);
const deadCode = runTool("knip/bin/knip.js", []);
process.exit(types || lint || imports || words || deadCode);
