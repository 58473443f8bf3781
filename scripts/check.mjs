// npm run check: types, lint and format, dead code.
import { ensureDependencies, runTool, say } from "./setup.mjs";

ensureDependencies();
const types = runTool("typescript/bin/tsc", ["-b"]);
const lint = runTool("@biomejs/biome/bin/biome", ["check", "--error-on-warnings", ...process.argv.slice(2)]);
say("Dead code (for information until the chat window is there):");
runTool("knip/bin/knip.js", ["--no-exit-code"]);
process.exit(types || lint);
