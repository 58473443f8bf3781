import { readFileSync } from "node:fs";
import { join } from "node:path";

/** What the agent copies from a skill of the program. */
export function scriptsOf(skill: string): string[] {
  const file = join(import.meta.dirname, "../../../builtin-skills", skill, "SKILL.md");
  return Array.from(readFileSync(file, "utf8").matchAll(/^```bash\n(.*?)^```$/gms), ([, each = ""]) => each);
}
