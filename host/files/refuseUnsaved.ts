import { readdir, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { findRealPath } from "../../runtime/files/findRealPath.ts";
import type { UnsavedEdits } from "../../shared/unsavedEdits.ts";

/** What the agent is told instead: of what the user has done in the file and what is written now, he could only keep one. */
export async function refuseUnsaved(file: string): Promise<string | undefined> {
  const folder = process.env.TAVO_UNSAVED_EDITS ?? "";
  const real = await findRealPath(file).catch(() => undefined);
  const records = real && folder ? await readdir(folder).catch(() => []) : [];
  const isOfFile = async (name: string) => {
    const { path }: UnsavedEdits = JSON.parse(await readFile(join(folder, name), "utf8"));
    return (await findRealPath(path)) === real;
  };
  // He may be saving this moment.
  const found = await Promise.all(records.map((name) => isOfFile(name).catch(() => false)));
  return found.includes(true)
    ? `The user has changed ${basename(file)} in the window and not saved it: whatever writes it now, one of you would lose his work. Ask him to save first`
    : undefined;
}
