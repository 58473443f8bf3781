import * as dialogs from "../../../shared/api/dialogs.ts";
import { callRoute } from "../api/localApi.ts";

/** Lets the user choose: one path, a list with `multiple`, or nothing when he cancels. */
export function openDialog(
  options: dialogs.OpenDialogOptions & { multiple: true },
): Promise<string[] | undefined>;
export function openDialog(
  options?: dialogs.OpenDialogOptions & { multiple?: false },
): Promise<string | undefined>;
export async function openDialog(
  options: dialogs.OpenDialogOptions = {},
): Promise<string[] | string | undefined> {
  const { paths, canceled } = await callRoute(dialogs.showOpenDialog, options, { unqueued: true });
  if (canceled || paths.length === 0) return undefined;
  return options.multiple ? paths : paths[0];
}

/** The path that the user chose to save to, or nothing when he cancelled. */
export async function saveDialog(options: dialogs.SaveDialogOptions = {}): Promise<string | undefined> {
  const { path, canceled } = await callRoute(dialogs.showSaveDialog, options, { unqueued: true });
  return canceled ? undefined : path;
}
