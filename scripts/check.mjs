// npm run check: types, lint and format, import rules, texts for the agent's tools, unused code.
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

/** Runs one check and prints its output when it has ended. Several run at once, and their lines would mix otherwise. */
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
