import { create } from "zustand";
import { listProjects, type Project, replaceProjects } from "../../../shared/api/projects.ts";
import { generateId } from "../../../shared/generateId.ts";
import { workspaceIdentity } from "../../../shared/workspacePaths.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { pageStorage } from "../storage/pageStorage.ts";
import type { Projects } from "./mergeProjects.ts";
import { ProjectRegistrySync } from "./ProjectRegistrySync.ts";

type NewProject = Pick<Project, "name" | "workspacePath" | "kind" | "description">;

interface ProjectStore {
  projects: Projects;
  /** The projects that are unfolded in the sidebar, in the order in which the user opened them. */
  expandedProjectIds: string[];
  /** A folder has one project: registering the folder again updates its project and takes it out of the archive. */
  createProject(data: NewProject): string;
  updateProject(id: string, data: Partial<Omit<Project, "id">>): void;
  deleteProject(id: string): void;
  archiveProject(id: string): void;
  restoreProject(id: string): void;
  /** Notes that the user has just worked in the project. */
  touchProject(id: string): void;
  toggleExpanded(id: string): void;
  getProjectByWorkspace(path: string): Project | undefined;
  getActiveProjects(): Project[];
  getArchivedProjects(): Project[];
}

export const useProjectStore = create<ProjectStore>()((set, get) => {
  const change = (id: string, data: Partial<Project>) => {
    const project = get().projects[id];
    if (project) set(({ projects }) => ({ projects: { ...projects, [id]: { ...project, ...data } } }));
  };
  const withArchived = (archived: boolean) =>
    Object.values(get().projects).filter((project) => project.archived === archived);

  return {
    projects: {},
    expandedProjectIds: [],

    createProject(data) {
      const now = Date.now();
      const known = get().getProjectByWorkspace(data.workspacePath);
      const { id, createdAt } = known ?? { id: generateId(), createdAt: now };
      const project = {
        ...known,
        ...data,
        id,
        createdAt,
        archived: false,
        updatedAt: now,
        lastActiveAt: now,
      };
      set(({ projects, expandedProjectIds }) => ({
        projects: { ...projects, [id]: project },
        expandedProjectIds: [...new Set([...expandedProjectIds, id])],
      }));
      return id;
    },

    updateProject: (id, data) => change(id, { ...data, updatedAt: Date.now() }),
    archiveProject: (id) => change(id, { archived: true, updatedAt: Date.now() }),
    restoreProject: (id) => change(id, { archived: false, updatedAt: Date.now() }),
    touchProject: (id) => change(id, { lastActiveAt: Date.now() }),

    deleteProject(id) {
      const { [id]: _, ...projects } = get().projects;
      set(({ expandedProjectIds }) => ({
        projects,
        expandedProjectIds: expandedProjectIds.filter((expanded) => expanded !== id),
      }));
    },

    toggleExpanded: (id) =>
      set(({ expandedProjectIds }) => ({
        expandedProjectIds: expandedProjectIds.includes(id)
          ? expandedProjectIds.filter((expanded) => expanded !== id)
          : [...expandedProjectIds, id],
      })),

    getProjectByWorkspace(path) {
      const identity = workspaceIdentity(path);
      return Object.values(get().projects).find(
        (project) => workspaceIdentity(project.workspacePath) === identity,
      );
    },

    getActiveProjects: () => withArchived(false).sort((a, b) => b.lastActiveAt - a.lastActiveAt),
    getArchivedProjects: () => withArchived(true).sort((a, b) => b.updatedAt - a.updatedAt),
  };
});

/**
 * The project to which a chat in this folder belongs. The project of a scheduled task takes no chats, even if the task
 * works in the folder of the chat that made it.
 */
export function projectOfChatsIn(path: string): Project | undefined {
  const project = useProjectStore.getState().getProjectByWorkspace(path);
  return project?.kind === "automation-workspace" ? undefined : project;
}

export const projectRegistrySync = new ProjectRegistrySync(
  {
    // A page outside the program's window has no bridge.
    list: () => window.__TAVOAGENT_PROJECT_REGISTRY__?.list() ?? callRoute(listProjects, {}),
    replace: (projects) =>
      window.__TAVOAGENT_PROJECT_REGISTRY__?.replace(projects) ?? callRoute(replaceProjects, { projects }),
  },
  pageStorage,
  {
    get: () => useProjectStore.getState().projects,
    set: (projects) => useProjectStore.setState({ projects }),
  },
);
