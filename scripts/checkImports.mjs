// Part of npm run check: every import must follow the rules in floors.mjs, and no imports may form a circle.
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { halves } from "./floors.mjs";
import { findImportFaults } from "./importRules.mjs";
import { root, say } from "./setup.mjs";

const files = ["shared", "runtime", "desktop", "host", "bridge", "frontend"].flatMap((top) =>
  readdirSync(join(root, top), { recursive: true })
    .filter((name) => /(?<!\.d)\.tsx?$/.test(name))
    .map((name) => `${top}/${name.replaceAll("\\", "/")}`),
);
const sources = new Map(files.map((file) => [file, readFileSync(join(root, file), "utf8")]));
const faults = findImportFaults(halves, sources);
for (const fault of faults) say(fault);
if (faults.length > 0) say("The floors stand in scripts/floors.mjs.");
process.exit(faults.length > 0 ? 1 : 0);
