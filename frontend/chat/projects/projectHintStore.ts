import { create } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";
import { pageStorage } from "../../conversations/storage/pageStorage.ts";

interface ProjectHintStore {
  /**
   * Folders for which the user has dismissed the offer to make a project of them. Paths are compared exactly as they
   * are written here.
   */
  dismissedWorkspaces: string[];
  dismiss(workspacePath: string): void;
  clearDismissed(): void;
}

export const useProjectHintStore = create<ProjectHintStore>()(
  persist(
    (set, get) => ({
      dismissedWorkspaces: [],
      dismiss(workspacePath) {
        const { dismissedWorkspaces } = get();
        if (!dismissedWorkspaces.includes(workspacePath))
          set({ dismissedWorkspaces: [...dismissedWorkspaces, workspacePath] });
      },
      clearDismissed: () => set({ dismissedWorkspaces: [] }),
    }),
    {
      name: "tavo-project-hint",
      version: 1,
      storage: createJSONStorage(() => pageStorage),
      partialize: ({ dismissedWorkspaces }) => ({ dismissedWorkspaces }),
    },
  ),
);
