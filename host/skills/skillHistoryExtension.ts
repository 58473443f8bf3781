/*
 * Listens to a session's tool calls and has the history keep a skill's state before a call writes
 * into it. For each path that the call will write, `skillOf` looks for the skill's folder. The end
 * of the session finishes the history.
 */
import { join, relative, sep } from "node:path";
import type { ExtensionFactory } from "../../runtime/extensions/ExtensionApi.ts";
import { exists } from "../../runtime/files/exists.ts";
import { absolutePath } from "../../runtime/tools/paths.ts";
import { isInside } from "../storage/isInside.ts";
import type { SkillTurnHistory } from "./SkillTurnHistory.ts";

/** Makes a backup before a file tool changes a skill in one of these folders. If that fails, the tool does not run. */
export function skillHistoryExtension(history: SkillTurnHistory, sourceFolders: string[]): ExtensionFactory {
  return {
    name: "skill-history",
    hidden: true,
    factory(api) {
      api.on("tool_call", async ({ toolName, reach }) => {
        for (const path of reach.writes ?? []) {
          const file = absolutePath(api.session.cwd, path);
          const skillDir = await skillOf(file, sourceFolders);
          if (skillDir) await history.keep(skillDir, file, toolName === "edit" ? "patch" : "write_file");
        }
      });
      api.on("session_shutdown", () => history.finish());
    },
  };
}

async function skillOf(file: string, sourceFolders: string[]): Promise<string | undefined> {
  for (const folder of sourceFolders.filter((source) => isInside(source, file))) {
    // The first part below the source folder is the skill's folder: for `quote/references/api.md`
    // it is `quote`. Without a main file there it does not count as a skill, and no backup is
    // made.
    const skillDir = join(folder, relative(folder, file).split(sep)[0] ?? "");
    for (const name of ["SKILL.md", "skill.md"]) if (await exists(join(skillDir, name))) return skillDir;
  }
  return undefined;
}
