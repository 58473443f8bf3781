const FRONT_MATTER = /^(\s*---[ \t]*\r?\n)(?:(.*?)(\r?\n))??(---[ \t]*(?:\r?\n|$))/s;

/** The folder of a skill's or an expert's file, with "/" on every system. */
export function getSkillParentDir(filePath: string): string {
  const path = filePath.replaceAll("\\", "/");
  return path.slice(0, Math.max(0, path.lastIndexOf("/"))) || "/";
}

/** The text of a SKILL.md: front matter between two lines of "---", then the instructions. */
export class SkillMarkdownDocument {
  readonly skillDir: string;
  readonly fallbackName: string;
  readonly #raw: string;

  constructor(raw: string, filePath = "") {
    this.#raw = raw;
    this.skillDir = getSkillParentDir(filePath);
    this.fallbackName = this.skillDir.split("/").findLast(Boolean) ?? "untitled-skill";
  }

  split(): { frontmatter: string; content: string } {
    const [whole = "", , frontmatter = ""] = FRONT_MATTER.exec(this.#raw) ?? [];
    return { frontmatter, content: this.#raw.slice(whole.length).trim() };
  }

  /** The whole text with another front matter. Everything else stays byte for byte. */
  withFrontmatter(frontmatter: string): string {
    const [whole, opening, , lineEnd = "\n", closing] = FRONT_MATTER.exec(this.#raw) ?? [];
    if (whole === undefined) return `---\n${frontmatter}\n---\n\n${this.#raw}`;
    return opening + frontmatter + lineEnd + closing + this.#raw.slice(whole.length);
  }
}
