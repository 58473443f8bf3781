import { stat } from "node:fs/promises";
import { basename, dirname, isAbsolute } from "node:path";
import type { OpenDialogOptions } from "../../shared/api/dialogs.ts";
import { runFirst } from "./command.ts";
import { type FileDialog, fileDialogCommands } from "./fileDialogCommands.ts";
import { showPortalDialog } from "./portalDialog.ts";
import { withinLimit } from "./withinLimit.ts";

/** How long to wait for the folder in which the dialog starts. It may be on a network drive that no longer answers. */
const PATIENCE_MS = 2_000;

/** Resolves with the chosen paths, with none if the user cancels, or with undefined if no dialog can be shown. */
export async function showFileDialog(
  save: boolean,
  { defaultPath = "", filters = [], ...rest }: OpenDialogOptions,
): Promise<string[] | undefined> {
  const dialog: FileDialog = { ...rest, save, filters, ...(await startOf(defaultPath)) };
  if (process.platform === "linux") {
    const chosen = await showPortalDialog(dialog);
    if (chosen) return chosen;
  }
  const result = await runFirst(fileDialogCommands(process.platform, dialog));
  // On Linux and macOS, code 1 means that the user has cancelled the dialog; on Windows, that it has failed.
  const isAnswered = !result || result.code === 0 || (result.code === 1 && process.platform !== "win32");
  if (!isAnswered) throw new Error(`The file dialog ended with code ${result.code}`);
  return result?.output.split(/\r?\n/).filter((line) => line !== "");
}

async function startOf(path: string): Promise<Pick<FileDialog, "folder" | "name">> {
  if (path === "") return {};
  if (!isAbsolute(path)) return { name: path };
  const folder = dirname(path);
  const [isItselfFolder, isFolderThere] = await Promise.all([path, folder].map(isFolder));
  if (isItselfFolder) return { folder: path };
  return { name: basename(path), ...(isFolderThere && { folder }) };
}

function isFolder(path: string): Promise<boolean> {
  const found = stat(path).then((entry) => entry.isDirectory());
  return withinLimit(found, PATIENCE_MS, "No answer").catch(() => false);
}
