export type FolderMode = "scratch" | "existing-folder";

/** How the dialog that creates a project begins, and what it does afterwards. */
export interface ProjectPresets {
  presetMode?: FolderMode;
  presetFolder?: string;
  presetName?: string;
  /** The active conversation becomes the project's first one when it works in the chosen folder. */
  preserveActiveConversation?: boolean;
  presentation?: "expert-workspace";
  /** The chat is not shown afterwards. */
  stayOnCurrentPage?: boolean;
}
