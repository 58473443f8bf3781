import { type Done, type Nothing, route } from "./route.ts";

/** A project as the registry stores it: only three members are certain. */
export interface ProjectRegistryItem {
  id: string;
  name: string;
  workspacePath: string;
  /** "expert-workspace": `description` holds the user's instructions for the expert. */
  kind?: "project" | "expert-workspace" | "automation-workspace";
  description?: string;
  archived?: boolean;
  createdAt?: number;
  updatedAt?: number;
  lastActiveAt?: number;
}

/** A named workspace folder that groups conversations in the sidebar. */
export type Project = ProjectRegistryItem &
  Required<Pick<ProjectRegistryItem, "archived" | "createdAt" | "updatedAt" | "lastActiveAt">>;

/** For pages outside of the program's own window, which reaches the projects by `__TAVOAGENT_PROJECT_REGISTRY__`. */
export const listProjects = route<Nothing, ProjectRegistryItem[]>("GET", "/projects");
export const replaceProjects = route<{ projects: ProjectRegistryItem[] }, ProjectRegistryItem[]>(
  "PUT",
  "/projects",
);

export const updateProject = route<Pick<ProjectRegistryItem, "id"> & Partial<ProjectRegistryItem>, Done>(
  "PUT",
  "/projects/:id",
);
