import type { Project, ProjectRegistryItem } from "../../../shared/api/projects.ts";
import { workspaceIdentity } from "../../../shared/workspacePaths.ts";

export type Projects = Record<string, Project>;

/** Picks the valid records, and fills in members that they lack. */
export function readProjects(values: unknown[]): Project[] {
  return values.filter(isProject).map(normalizeProject);
}

function isProject(value: unknown): value is ProjectRegistryItem {
  const { id, name, workspacePath } = Object(value);
  return [id, name, workspacePath].every((member) => typeof member === "string");
}

function normalizeProject(project: ProjectRegistryItem): Project {
  const time = (value: unknown) => (Number.isFinite(value) ? (value as number) : Date.now());
  return {
    ...project,
    archived: project.archived === true,
    createdAt: time(project.createdAt),
    updatedAt: time(project.updatedAt),
    lastActiveAt: time(project.lastActiveAt),
  };
}

/** Keeps one project for each id and for each folder: the one that was updated last. The oldest project comes first. */
export function mergeProjects(projects: Project[]): Projects {
  const latest = (key: (project: Project) => string, from: Iterable<Project>) => {
    const kept = new Map<string, Project>();
    for (const project of from) {
      const other = kept.get(key(project));
      if (!other || project.updatedAt >= other.updatedAt) kept.set(key(project), project);
    }
    return kept.values();
  };
  const byId = latest((project) => project.id, projects);
  const byFolder = latest((project) => workspaceIdentity(project.workspacePath), byId);
  const ordered = [...byFolder].sort((a, b) => a.createdAt - b.createdAt);
  return Object.fromEntries(ordered.map((project) => [project.id, project]));
}

/** `theirs` with everything that `ours` has changed, added or deleted since both were equal to `base`. */
export function mergeChanges(base: Projects, ours: Projects, theirs: Projects): Projects {
  const ids = new Set([...Object.keys(theirs), ...Object.keys(ours)]);
  const merged = [...ids].map((id) => (ours[id] === base[id] ? theirs[id] : ours[id]));
  return mergeProjects(merged.filter((project) => project !== undefined));
}
