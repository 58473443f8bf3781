import { existsSync } from "node:fs";
import { join, parse } from "node:path";
import { baseName } from "../../../shared/fileNames.ts";
import { isRulesFile } from "../../agent/prompt/rulesFiles.ts";

/**
 * Makes the file name that a server proposes safe. It must not lead out of the folder, nor be that of a rules file,
 * which the agent would obey when it works there.
 */
export function safeName(proposed: string): string {
  const name = baseName(proposed);
  if (/^[.\\/]*$/.test(name)) return "download";
  return isRulesFile(name) ? `download-${name}` : name;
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
