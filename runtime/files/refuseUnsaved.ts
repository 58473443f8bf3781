import { readdir, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { composed } from "../../shared/composed.ts";
import type { UnsavedEdits } from "../../shared/unsavedEdits.ts";
import { findRealPath } from "./findRealPath.ts";

/**
 * Remembers which file each record of unsaved changes is about. That never changes, and a record that contains a
 * workbook takes long to read.
 */
const filesOfRecords = new Map<string, string>();

/** The files that the user has changed in the window and not saved. */
export async function findUnsaved(): Promise<string[]> {
  const folder = process.env.TAVO_UNSAVED_EDITS ?? "";
  const records = folder ? await readdir(folder).catch(() => []) : [];
  // When the user saves a file, the record of its unsaved changes disappears, perhaps while it is being read here.
  const files = records.map((name) => fileOf(join(folder, name)).catch(() => []));
  return (await Promise.all(files)).flat();
}

async function fileOf(record: string): Promise<string> {
  const known = filesOfRecords.get(record);
  if (known) return known;
  const { path }: UnsavedEdits = JSON.parse(await readFile(record, "utf8"));
  filesOfRecords.set(record, path);
  return path;
}

/**
 * The reason why a file must not be written or sent, if the user has unsaved changes to it in the window. `harm` says
 * what would go wrong. The agent already knows of the changes to the files in `told`, and decides about them by itself.
 */
export async function refuseUnsaved(
  files: readonly string[],
  harm = "whatever writes it now, one of you would lose his work",
  told: readonly string[] = [],
): Promise<string | undefined> {
  const names = files.map(keyOf);
  // Compare the names first, and resolve only files with equal names. Any other may lie on a network drive that is
  // gone, where resolving a path would never end.
  const edited = (await findUnsaved()).filter((path) => names.includes(keyOf(path)) && !told.includes(path));
  if (edited.length === 0) return undefined;
  const realPaths = (paths: readonly string[]) =>
    Promise.all(paths.map((path) => findRealPath(path).catch(() => undefined)));
  const unsaved = await realPaths(edited);
  const found = (await realPaths(files)).find((path) => path && unsaved.includes(path));
  return found
    ? `The user has changed ${basename(found)} in the window and not saved it: ${harm}. Ask him to save first`
    : undefined;
}

/** Windows and macOS take "Offer.docx" and "offer.docx" for one name. */
const keyOf = (path: string) => composed(basename(path)).toLowerCase();
