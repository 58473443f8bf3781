import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { renameWhenFree, replaceFile } from "../../runtime/files/atomicFile.ts";
import type { SkillTurnHistory } from "./SkillTurnHistory.ts";

const MAX_CONTENT_LENGTH = 1_000_000;
const MAIN_FILE = "SKILL.md";

/** Creates, changes and removes the skills of one folder for the agent. Nothing is ever deleted. */
export class SkillFileService {
  readonly #folder: string;
  readonly #history: Pick<SkillTurnHistory, "keep"> | undefined;

  constructor(folder: string, history?: Pick<SkillTurnHistory, "keep">) {
    this.#folder = folder;
    this.#history = history;
  }

  /** Answers the path of the new file. */
  async create(name: string, content: string, description = ""): Promise<string> {
    const file = join(this.#folderOf(name), MAIN_FILE);
    if (existsSync(file)) throw new Error(`技能「${name}」已经存在，请使用 edit。`);
    const needsHead = description.trim() !== "" && !content.trimStart().startsWith("---");
    const text = needsHead
      ? `---\ndescription: ${description.trim().replace(/\s+/g, " ")}\n---\n\n${content}`
      : content;
    await replaceFile(file, checkedSkillContent(text));
    return file;
  }

  async edit(name: string, content: string): Promise<string> {
    const skillDir = this.#folderOf(name);
    const file = join(skillDir, MAIN_FILE);
    if (!existsSync(file)) throw new Error(`技能「${name}」不存在。`);
    checkedSkillContent(content);
    await this.#history?.keep(skillDir, file, "edit");
    await replaceFile(file, content);
    return file;
  }

  /** Answers where the skill's folder lies in the trash. */
  async remove(name: string): Promise<string> {
    const skillDir = this.#folderOf(name);
    if (!existsSync(skillDir)) throw new Error(`技能「${name}」不存在。`);
    await this.#history?.keep(skillDir, join(skillDir, MAIN_FILE), "remove_file");
    const trash = join(this.#folder, ".trash");
    const time = new Date().toISOString().replace(/[:.]/g, "-");
    const target = join(trash, `${name.trim()}-${time}-${randomUUID().slice(0, 8)}`);
    await mkdir(trash, { recursive: true });
    await renameWhenFree(skillDir, target);
    return target;
  }

  #folderOf(name: string): string {
    return join(this.#folder, checkedSkillName(name));
  }
}

/** What passes cannot lead out of a folder. */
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
