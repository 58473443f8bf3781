// npm run check: types, lint and format, the floors of imports, words for tools, dead code.
import { spawn } from "node:child_process";
import { ensureDependencies, nodeProgram, root } from "./setup.mjs";

ensureDependencies();
const checks = [
  ["node_modules/typescript/bin/tsc", "-b"],
  ["node_modules/@biomejs/biome/bin/biome", "check", "--error-on-warnings", ...process.argv.slice(2)],
  ["scripts/checkImports.mjs"],
  ["scripts/checkToolFaces.mjs"],
  ["node_modules/knip/bin/knip.js"],
];
const statuses = await Promise.all(checks.map(runAside));
process.exit(statuses.every((status) => status === 0) ? 0 : 1);

/** Prints the output when the check has ended: that of several at once would mix. */
function runAside(args) {
  const child = spawn(nodeProgram, args, { cwd: root, stdio: ["ignore", "pipe", "pipe"] });
  const said = [];
  for (const stream of [child.stdout, child.stderr]) stream.on("data", (piece) => said.push(piece));
  return new Promise((resolve, reject) => {
    child.on("error", reject);
    child.on("close", (status) => {
      process.stderr.write(Buffer.concat(said));
      resolve(status);
    });
  });
}
