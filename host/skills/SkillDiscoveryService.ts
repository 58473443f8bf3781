import { constants, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { entryKind } from "../../runtime/files/entryKind.ts";
import type { SkillDiscoveryBatch, SkillSource } from "../../shared/skills/SkillDefinition.ts";
import { skillSourceFolders } from "../../shared/skills/skillFolders.ts";
import type { ProductEditionPolicy } from "../edition/editionPolicies.ts";
import { anyText } from "../storage/anyText.ts";
import { adoptFormerSkills } from "./adoptFormerSkills.ts";

const CANDIDATES = ["SKILL.md", "skill.md"];
/**
 * Don't follow links, since one may lead to the user's keys, and don't wait for a pipe, which may never deliver
 * anything. Windows has neither flag.
 */
const READ_FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

type Edition = Pick<ProductEditionPolicy, "allowsBundledSkillDirectory">;

/** Reads the main file of every skill available in a workspace. Skills whose main file can't be read are left out. */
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

/** Reads `SKILL.md`, or `skill.md` if the first can't be read. Any text is accepted as a skill. */
async function readMainFile(skillDir: string): Promise<{ path: string; content: string }[]> {
  for (const name of CANDIDATES) {
    const path = join(skillDir, name);
    const content = await readFile(path, { flag: READ_FLAGS }).then(anyText, () => undefined);
    if (content !== undefined) return [{ path, content }];
  }
  return [];
}
