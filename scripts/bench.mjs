// npm run bench runs all benchmarks. Names select some: npm run bench -- api
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { ensurePages } from "./pages.mjs";
import { ensureDependencies, nodeProgram, root, run, say } from "./setup.mjs";
import { ensureTestPackages } from "./systemPackages.mjs";

ensureDependencies();
ensureTestPackages();
await ensurePages();
const wanted = process.argv.slice(2);
const names = readdirSync(join(root, "bench")).filter((name) => name.endsWith(".bench.ts"));
const failed = [];
// Without names, all benchmarks run. A name matches any part of a file name: "api" would select
// both `api.bench.ts` and `rapid.bench.ts`.
for (const file of names.filter(
  (each) => wanted.length === 0 || wanted.some((part) => each.includes(part)),
)) {
  const name = file.replace(".bench.ts", "");
  say(`\n${name}`);
  // A status other than 0 is only noted here, so the later benchmarks still run. The script's own
  // exit code then becomes 1.
  if (run(nodeProgram, ["--disable-warning=ExperimentalWarning", join(root, "bench", file)]) !== 0)
    failed.push(name);
}
if (failed.length > 0) say(`\nWith a miss or a failure: ${failed.join(", ")}`);
process.exit(failed.length > 0 ? 1 : 0);
