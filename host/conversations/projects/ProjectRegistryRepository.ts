import type { ProjectRegistryItem } from "../../../shared/api/projects.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { workspaceIdentity } from "../../../shared/workspacePaths.ts";
import { ApiFailure } from "../../api/ApiFailure.ts";
import { JsonDocumentStore } from "../../storage/JsonDocumentStore.ts";

const MAX_PROJECTS = 1000;

/** The projects in the sidebar. There is one list for each user, even if the program uses another data folder. */
export class ProjectRegistryRepository {
  readonly #path: string;
  readonly #documents = new JsonDocumentStore();

  constructor(path: string) {
    this.#path = path;
  }

  list(): Promise<ProjectRegistryItem[]> {
    return this.#documents.read(this.#path, []);
  }

  /** Stores the valid projects, at most 1000, and returns those. */
  async replace(incoming: unknown): Promise<ProjectRegistryItem[]> {
    if (!Array.isArray(incoming)) throw new Error("projects must be an array");
    const projects = incoming.filter(isProject).slice(0, MAX_PROJECTS);
    await this.#documents.write(this.#path, projects);
    return projects;
  }

  /**
   * Returns the project that already has this id or this working folder. If there is none, the given project is added
   * and returned.
   */
  ensureForWorkspace(project: ProjectRegistryItem): Promise<ProjectRegistryItem> {
    const identity = workspaceIdentity(project.workspacePath);
    return this.#update((projects) => {
      const owner = projects.find(
        ({ id, workspacePath }) => id === project.id || workspaceIdentity(workspacePath) === identity,
      );
      if (!owner) {
        projects.push(project);
        return project;
      }
      const areAutomations = [owner, project].every(({ kind }) => kind === "automation-workspace");
      if (areAutomations && (owner.name !== project.name || owner.description !== project.description)) {
        const { name, description, updatedAt } = project;
        Object.assign(owner, { name, description, updatedAt });
      }
      return owner;
    });
  }

  /** Changes the given members of one project. */
  edit(id: string, members: Record<string, unknown>): Promise<void> {
    return this.#update((projects) => {
      const project = projects.find((each) => each.id === id);
      if (!project) throw new ApiFailure("NOT_FOUND", "Project not found", 404);
      Object.assign(project, members);
      if (!isProject(project)) throw new Error("A project needs a text id, name and workspacePath");
    });
  }

  #update<Result>(change: (projects: ProjectRegistryItem[]) => Result): Promise<Result> {
    return this.#documents.update<ProjectRegistryItem[], Result>(this.#path, [], change);
  }
}

function isProject(value: unknown): value is ProjectRegistryItem {
  return (
    isRecord(value) &&
    [value.id, value.name, value.workspacePath].every((member) => typeof member === "string")
  );
}
