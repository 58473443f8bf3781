import { existsSync } from "node:fs";
import { join, parse } from "node:path";
import { baseName } from "../../../shared/fileNames.ts";

/** The name comes from the server, and must not lead out of the folder. */
export function safeName(proposed: string): string {
  const name = baseName(proposed);
  return /^[.\\/]*$/.test(name) ? "download" : name;
}

/** A free path in the folder: "offer (1).pdf" where there is an "offer.pdf". */
export function freePlace(
  folder: string,
  fileName: string,
  isTaken: (path: string) => boolean = existsSync,
): string {
  const { name, ext } = parse(fileName);
  let path = join(folder, fileName);
  for (let copy = 1; isTaken(path); copy++) path = join(folder, `${name} (${copy})${ext}`);
  return path;
}
