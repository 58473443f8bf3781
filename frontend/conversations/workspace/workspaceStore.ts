import { create } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";
import { isAutoCreatedScratchWorkspace } from "../../../shared/workspacePaths.ts";
import { pageStorage } from "../storage/pageStorage.ts";
import { authorizeWorkspace, revokeWorkspace } from "./workspaceAuthorization.ts";

const MAX_RECENT_PATHS = 5;

interface WorkspaceStore {
  /** The folder of the active conversation. */
  currentPath: string | null;
  /** Folders in which the user has worked, the latest first. Those that the program has made are left out. */
  recentPaths: string[];
  setWorkspace(path: string | null): void;
  clearWorkspace(): void;
}

export const useWorkspaceStore = create<WorkspaceStore>()(
  persist(
    (set, get) => ({
      currentPath: null,
      recentPaths: [],

      setWorkspace(path) {
        const { currentPath, recentPaths } = get();
        if (currentPath) revokeWorkspace(currentPath);
        if (path) authorizeWorkspace(path);
        set({
          currentPath: path || null,
          recentPaths: path ? ownFolders([path, ...recentPaths]) : recentPaths,
        });
      },

      clearWorkspace: () => get().setWorkspace(null),
    }),
    {
      name: "tavo-workspace",
      version: 1,
      storage: createJSONStorage(() => pageStorage),
      partialize: ({ recentPaths }) => ({ recentPaths }),
      merge: (stored, current) => {
        const { recentPaths } = Object(stored) as Partial<WorkspaceStore>;
        return { ...current, recentPaths: Array.isArray(recentPaths) ? ownFolders(recentPaths) : [] };
      },
    },
  ),
);

/** Leaves out folders that the program makes and deletes by itself: nobody looks for them in a list. */
function ownFolders(paths: string[]): string[] {
  return [...new Set(paths)].filter((path) => !isTavoManagedWorkspace(path)).slice(0, MAX_RECENT_PATHS);
}

function isTavoManagedWorkspace(path: string): boolean {
  return isAutoCreatedScratchWorkspace(path) || /\/\.tavo\/workspace\/?$/.test(path.replaceAll("\\", "/"));
}
