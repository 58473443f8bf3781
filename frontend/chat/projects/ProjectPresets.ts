export type FolderMode = "scratch" | "existing-folder";

/** How the dialog that creates a project begins, and what it does afterwards. */
export interface ProjectPresets {
  presetMode?: FolderMode;
  presetFolder?: string;
  presetName?: string;
  /**
   * If the active conversation works in the chosen folder, it becomes the project's first one, instead of a new
   * conversation.
   */
  preserveActiveConversation?: boolean;
  presentation?: "expert-workspace";
  /** Once the project is created, the window stays on its current screen instead of showing the chat. */
  stayOnCurrentPage?: boolean;
}
