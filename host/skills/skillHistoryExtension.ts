import { existsSync } from "node:fs";
import { join, relative, sep } from "node:path";
import type { ExtensionFactory } from "../../runtime/extensions/ExtensionApi.ts";
import { absolutePath } from "../../runtime/tools/paths.ts";
import { isInside } from "../storage/isInside.ts";
import type { SkillTurnHistory } from "./SkillTurnHistory.ts";

/** Makes a backup before a file tool changes a skill of these folders. Without the backup the tool does not run. */
export function skillHistoryExtension(history: SkillTurnHistory, sourceFolders: string[]): ExtensionFactory {
  return {
    name: "skill-history",
    hidden: true,
    factory(api) {
      api.on("tool_call", async ({ toolName, reach }) => {
        for (const path of reach.writes ?? []) {
          const file = absolutePath(api.session.cwd, path);
          const skillDir = skillOf(file, sourceFolders);
          if (skillDir) await history.keep(skillDir, file, toolName === "edit" ? "patch" : "write_file");
        }
      });
      api.on("session_shutdown", () => history.finish());
    },
  };
}

function skillOf(file: string, sourceFolders: string[]): string | undefined {
  return sourceFolders
    .filter((folder) => isInside(folder, file))
    .map((folder) => join(folder, relative(folder, file).split(sep)[0] ?? ""))
    .find((skillDir) => ["SKILL.md", "skill.md"].some((name) => existsSync(join(skillDir, name))));
}
