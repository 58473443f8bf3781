import { constants, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { entryKind } from "../../runtime/files/entryKind.ts";
import type { SkillDiscoveryBatch, SkillSource } from "../../shared/skills/SkillDefinition.ts";
import { skillSourceFolders } from "../../shared/skills/skillFolders.ts";
import type { ProductEditionPolicy } from "../edition/editionPolicies.ts";
import { anyText } from "../storage/anyText.ts";
import { adoptFormerSkills } from "./adoptFormerSkills.ts";

const CANDIDATES = ["SKILL.md", "skill.md"];
/** A link may lead to the user's keys, and a pipe would never open. Windows has neither flag. */
const READ_FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

type Edition = Pick<ProductEditionPolicy, "allowsBundledSkillDirectory">;

/** Reads the main file of every skill that a workspace can see. What cannot be read is no skill. */
export class SkillDiscoveryService {
  readonly #home: string;
  readonly #builtinFolder: string | undefined;
  readonly #edition: Edition;

  constructor(home: string, builtinFolder: string | undefined, edition: Edition) {
    this.#home = home;
    this.#builtinFolder = builtinFolder;
    this.#edition = edition;
  }

  async discover(workspacePath?: string | null): Promise<SkillDiscoveryBatch> {
    await adoptFormerSkills(this.#home, workspacePath);
    const sources = skillSourceFolders(this.#home, workspacePath, this.#builtinFolder);
    const groups = await Promise.all(sources.map(([source, folder]) => this.#scan(source, folder)));
    return { groups: groups.flat().filter(({ files }) => files.length > 0) };
  }

  async #scan(source: SkillSource, folder: string): Promise<SkillDiscoveryBatch["groups"]> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    return Promise.all(
      entries
        .filter(({ name }) => source !== "builtin" || this.#edition.allowsBundledSkillDirectory(name))
        .map(async (entry) => {
          const isFolder = (await entryKind(entry)).isDirectory();
          return { source, files: isFolder ? await readMainFile(join(folder, entry.name)) : [] };
        }),
    );
  }
}

/** Any text is a skill, so the second spelling is needed only where the first cannot be read. */
async function readMainFile(skillDir: string): Promise<{ path: string; content: string }[]> {
  for (const name of CANDIDATES) {
    const path = join(skillDir, name);
    const content = await readFile(path, { flag: READ_FLAGS }).then(anyText, () => undefined);
    if (content !== undefined) return [{ path, content }];
  }
  return [];
}
