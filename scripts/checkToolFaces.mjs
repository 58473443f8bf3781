// Part of npm run check: every tool of the agent needs a row in `toolWords.ts`, which has the words that tell the user
// what the agent is doing.
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { getFriendlyToolName } from "../frontend/messages/tools/toolNames.ts";
import { root, say } from "./setup.mjs";

const DECLARED = /\bname: "([a-z][a-z0-9_]*)",\s+(?:label: .*\s+)?description\b/g;

const sources = globSync("{host,runtime}/**/*.ts", { cwd: root, exclude: ["**/*.test.ts"] });
const names = sources.flatMap((file) =>
  [...readFileSync(join(root, file), "utf8").matchAll(DECLARED)].map(([, name]) => name),
);
const speechless = names.filter((name) => getFriendlyToolName(name) === name);
for (const name of speechless) say(`The tool ${name} has no row in frontend/shell/i18n/texts/toolWords.ts.`);
process.exit(names.length === 0 || speechless.length > 0 ? 1 : 0);
