import { existsSync } from "node:fs";
import { filesChangedBy } from "../../../../runtime/tools/filesChangedBy.ts";
import { filesLike, filesNamedBy } from "../../../../runtime/tools/filesNamedBy.ts";
import { absolutePath } from "../../../../runtime/tools/paths.ts";
import { baseName } from "../../../../shared/fileNames.ts";

export const SCRIPT_WRITES = /CHANGE_CELLS|\b(save|dump|write\w*|to_(csv|excel))\(/;
const RECORD = /\.(?:csv|tsv|txt|md|json|xls[xm]?|docx)$/i;
const APPENDED = />>\s*("[^"]*"|'[^']*'|\S+)/g;

/** The tables and texts of which a command changes a part. A script that writes may mean any that it names. */
export async function recordsChangedBy(command: string, cwd: string): Promise<string[]> {
  const changed = filesChangedBy(command.replace(APPENDED, "")).map((file) => absolutePath(cwd, file));
  const named = Map.groupBy(await filesNamedBy(command, cwd, SCRIPT_WRITES), baseName);
  // Of the places that a name can mean, the one that has such a file.
  const meant = [...named.values()].flatMap((places) => places.find(existsSync) ?? places.slice(0, 1));
  return (named.size > 0 ? meant : changed.flatMap(filesLike)).filter((file) => RECORD.test(file));
}
