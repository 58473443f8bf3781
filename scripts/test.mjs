// npm test: installs what is missing, checks the types and runs all tests. Arguments go to the test runner, for example
// to select a folder: npm test -- host/storage
import { ensureDependencies, runTool, say } from "./setup.mjs";
import { ensureTestPackages } from "./systemPackages.mjs";

ensureDependencies();
ensureTestPackages();
say("Checking types …");
if (runTool("typescript/bin/tsc", ["-b"]) !== 0) process.exit(1);
say("Running the tests …");
process.exit(runTool("vitest/vitest.mjs", ["run", ...process.argv.slice(2)]));
