import { readdir, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { UnsavedEdits } from "../../shared/unsavedEdits.ts";
import { findRealPath } from "./findRealPath.ts";

/** Why a file must not be written: it has unsaved changes in the user's window, and one of the two would be lost. */
export async function refuseUnsaved(files: readonly string[]): Promise<string | undefined> {
  const folder = process.env.TAVO_UNSAVED_EDITS ?? "";
  const records = folder && files.length > 0 ? await readdir(folder).catch(() => []) : [];
  const edited = records.map(async (name) => {
    const { path }: UnsavedEdits = JSON.parse(await readFile(join(folder, name), "utf8"));
    return findRealPath(path);
  });
  // A record disappears while the user saves.
  const unsaved = await Promise.all(edited.map((path) => path.catch(() => undefined)));
  if (unsaved.length === 0) return undefined;
  const real = await Promise.all(files.map((file) => findRealPath(file).catch(() => undefined)));
  const found = real.find((path) => path && unsaved.includes(path));
  return found
    ? `The user has changed ${basename(found)} in the window and not saved it: whatever writes it now, one of you would lose his work. Ask him to save first`
    : undefined;
}
