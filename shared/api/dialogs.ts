import { route } from "./route.ts";

/** A kind of file that the dialog offers; extensions without the dot. */
export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface SaveDialogOptions {
  title?: string;
  defaultPath?: string;
  filters?: FileFilter[];
}

export interface OpenDialogOptions extends SaveDialogOptions {
  multiple?: boolean;
  /** Lets the user choose folders instead of files. */
  directory?: boolean;
}

/**
 * The dialogs for opening and for saving files answer only when the user has chosen or cancelled, however long that
 * takes.
 */
export const showOpenDialog = route<OpenDialogOptions, { paths: string[]; canceled: boolean }>(
  "POST",
  "/dialog/open",
);
export const showSaveDialog = route<SaveDialogOptions, { path?: string; canceled: boolean }>(
  "POST",
  "/dialog/save",
);
