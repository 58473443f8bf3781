import { readdir, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isDocument } from "./documentStates.ts";

/** More would hold up the command. */
const MOST_FOLDERS = 200;

/** The documents in the folders of these and right below, whatever their names, each with the time of its last change. */
export async function documentsBeside(files: readonly string[]): Promise<Map<string, number>> {
  const folders = new Set(files.filter(isDocument).map((file) => dirname(file)));
  return new Map((await Promise.all([...folders].map((folder) => timesIn(folder, true)))).flat());
}

async function timesIn(folder: string, withThoseBelow = false): Promise<[string, number][]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const pathOf = ({ name }: { name: string }) => join(folder, name);
  const documents = entries
    .map(pathOf)
    .filter(isDocument)
    .map(async (file): Promise<[string, number][]> => {
      const found = await stat(file).catch(() => undefined);
      return found ? [[file, found.mtimeMs]] : [];
    });
  const below = withThoseBelow ? entries.filter((entry) => entry.isDirectory()).slice(0, MOST_FOLDERS) : [];
  return (await Promise.all([...documents, ...below.map((entry) => timesIn(pathOf(entry)))])).flat();
}
