import { statSync } from "node:fs";
import { basename, dirname, isAbsolute } from "node:path";
import type { OpenDialogOptions } from "../../shared/api/dialogs.ts";
import { runFirst } from "./command.ts";
import { type FileDialog, fileDialogCommands } from "./fileDialogCommands.ts";
import { showPortalDialog } from "./portalDialog.ts";

/** What the user chose; empty when he cancelled. Nothing where the system can't show a dialog. */
export async function showFileDialog(
  save: boolean,
  { defaultPath = "", filters = [], ...rest }: OpenDialogOptions,
): Promise<string[] | undefined> {
  const dialog: FileDialog = { ...rest, save, filters, ...startOf(defaultPath) };
  if (process.platform === "linux") {
    const chosen = await showPortalDialog(dialog);
    if (chosen) return chosen;
  }
  const result = await runFirst(fileDialogCommands(process.platform, dialog));
  // The others say with 1 that the user has cancelled.
  const isAnswered = !result || result.code === 0 || (result.code === 1 && process.platform !== "win32");
  if (!isAnswered) throw new Error(`The file dialog ended with code ${result.code}`);
  return result?.output.split(/\r?\n/).filter((line) => line !== "");
}

function startOf(path: string): Pick<FileDialog, "folder" | "name"> {
  if (path === "") return {};
  const isFolder = (candidate: string) => statSync(candidate, { throwIfNoEntry: false })?.isDirectory();
  if (!isAbsolute(path)) return { name: path };
  if (isFolder(path)) return { folder: path };
  const folder = dirname(path);
  return { name: basename(path), ...(isFolder(folder) && { folder }) };
}
