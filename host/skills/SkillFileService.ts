import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { renameWhenFree, replaceFile } from "../../runtime/files/atomicFile.ts";
import { exists } from "../../runtime/files/exists.ts";
import type { SkillCatalogEntry } from "../../shared/run.ts";
import { isInside } from "../storage/isInside.ts";
import type { SkillTurnHistory } from "./SkillTurnHistory.ts";

const MAX_CONTENT_LENGTH = 1_000_000;
const MAIN_FILE = "SKILL.md";

/** The skills that a run can see, and the folder of those that ship with the program. */
interface KnownSkills {
  catalog: readonly Pick<SkillCatalogEntry, "name" | "filePath" | "skillDir">[];
  builtinFolder: string | undefined;
}

/**
 * Creates skills in one folder for the agent, and changes or removes any of the user's skills. Removed ones are moved
 * to a trash folder, never deleted.
 */
export class SkillFileService {
  readonly #folder: string;
  readonly #history: Pick<SkillTurnHistory, "keep"> | undefined;

  readonly #known: KnownSkills;

  constructor(
    folder: string,
    history?: Pick<SkillTurnHistory, "keep">,
    known: KnownSkills = { catalog: [], builtinFolder: undefined },
  ) {
    this.#folder = folder;
    this.#known = known;
    this.#history = history;
  }

  /** Returns the path of the new file. */
  async create(name: string, content: string, description = ""): Promise<string> {
    const file = join(this.#folder, checkedSkillName(name), MAIN_FILE);
    // If there were two skills with this name, the agent would use the existing one and never the new one.
    if ((await exists(file)) || (await this.#listed(name)))
      throw new Error(`技能「${name}」已经存在，请使用 edit。`);
    const needsHead = description.trim() !== "" && !content.trimStart().startsWith("---");
    const text = needsHead
      ? `---\ndescription: ${description.trim().replace(/\s+/g, " ")}\n---\n\n${content}`
      : content;
    await replaceFile(file, checkedSkillContent(text));
    return file;
  }

  async edit(name: string, content: string): Promise<string> {
    const file = await this.fileOf(name);
    const skillDir = dirname(file);
    if (!(await exists(file))) throw new Error(`技能「${name}」不存在。`);
    checkedSkillContent(content);
    await this.#history?.keep(skillDir, file, "edit");
    await replaceFile(file, content);
    return file;
  }

  /** Returns the path of the skill's folder in the trash. */
  async remove(name: string): Promise<string> {
    const file = await this.fileOf(name);
    const skillDir = dirname(file);
    if (!(await exists(skillDir))) throw new Error(`技能「${name}」不存在。`);
    await this.#history?.keep(skillDir, file, "remove_file");
    const trash = join(dirname(skillDir), ".trash");
    const time = new Date().toISOString().replace(/[:.]/g, "-");
    const target = join(trash, `${basename(skillDir)}-${time}-${randomUUID().slice(0, 8)}`);
    await mkdir(trash, { recursive: true });
    await renameWhenFree(skillDir, target);
    return target;
  }

  /** The path of a skill's main file. If there is no such skill, the path that it would get. */
  async fileOf(name: string): Promise<string> {
    const listed = await this.#listed(name);
    if (!listed) return join(this.#folder, checkedSkillName(name), MAIN_FILE);
    if (this.#isBuiltin(listed)) throw new Error(`「${name.trim()}」是内置技能，不能修改或删除。`);
    return resolve(listed.filePath);
  }

  /** Whether the skill ships with the program. Such a skill can't be removed, even if the user allows it. */
  isBuiltin(name: string): boolean {
    const listed = this.#known.catalog.find((skill) => skill.name === name.trim());
    return listed !== undefined && this.#isBuiltin(listed);
  }

  #isBuiltin({ skillDir }: KnownSkills["catalog"][number]): boolean {
    const { builtinFolder } = this.#known;
    return builtinFolder !== undefined && isInside(builtinFolder, skillDir);
  }

  async #listed(name: string): Promise<KnownSkills["catalog"][number] | undefined> {
    for (const skill of this.#known.catalog) {
      // Skip a skill that the agent has removed during this run: the catalogue still lists it.
      if (skill.name === name.trim() && (await exists(skill.filePath))) return skill;
    }
    return undefined;
  }
}

/** Refuses a name that could lead to another folder, such as "../x". */
export function checkedSkillName(name: string): string {
  if (!/^[a-z\d-]+$/.test(name.trim())) throw new Error("技能名称不合法，仅允许小写字母、数字和连字符。");
  return name.trim();
}

export function checkedSkillContent(content: string): string {
  if (content.trim() === "") throw new Error("SKILL.md 内容不能为空。");
  if (content.length > MAX_CONTENT_LENGTH) throw new Error("SKILL.md 内容超过 1MB。");
  if (!content.trimStart().startsWith("---")) {
    throw new Error("SKILL.md 必须包含 YAML frontmatter，并以 --- 开头。");
  }
  return content;
}
