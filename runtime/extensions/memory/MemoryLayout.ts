/*
 * Fixes the paths of the shared files at construction, and works out a project's path anew on each
 * call because it depends on the workspace.
 */
import { join, resolve } from "node:path";
import type { MemoryCategory } from "../../../shared/memory.ts";
import { resolveProjectName } from "./projectName.ts";
import type { MemorySettings } from "./settings.ts";

export const NO_PROJECT = "当前会话不在任何项目内，无法保存项目记忆";

/** Where the memory files lie. */
export class MemoryLayout {
  readonly folder: string;
  readonly user: string;
  readonly global: string;
  readonly lessons: string;
  readonly skills: string;
  readonly #projects: string;
  readonly #home: string;

  constructor(
    agentDirectory: string,
    { memoryDir, projectsMemoryDir }: Pick<MemorySettings, "memoryDir" | "projectsMemoryDir">,
    home: string,
  ) {
    // An absolute `memoryDir` replaces `agentDirectory`, a relative one lies below it: `/a` and
    // `mem` give `/a/mem`.
    this.folder = resolve(agentDirectory, memoryDir);
    this.user = join(this.folder, "USER.md");
    this.global = join(this.folder, "MEMORY.md");
    this.lessons = join(this.folder, "failures.md");
    this.skills = join(this.folder, "skills");
    this.#projects = resolve(agentDirectory, projectsMemoryDir);
    this.#home = home;
  }

  documentPath(category: MemoryCategory, workspacePath?: string): string | null {
    // The other categories double as names of the fields above, so the two must be renamed
    // together.
    return category === "project" ? this.currentProjectMemoryPath(workspacePath) : this[category];
  }

  currentProjectMemoryPath(workspacePath = ""): string | null {
    // A blank workspace ends here without a lookup and gives null, which `Memory` reports as
    // `NO_PROJECT` when something is to be saved.
    const name = workspacePath.trim() && resolveProjectName(this.#projects, workspacePath, this.#home);
    return name ? join(this.#projects, name, "MEMORY.md") : null;
  }
}
