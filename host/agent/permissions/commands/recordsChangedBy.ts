import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { filesChangedBy } from "../../../../runtime/tools/filesChangedBy.ts";
import { filesLike, filesNamedBy } from "../../../../runtime/tools/filesNamedBy.ts";
import { absolutePath } from "../../../../runtime/tools/paths.ts";
import { baseName } from "../../../../shared/fileNames.ts";

export const SCRIPT_WRITES = /CHANGE_CELLS|\b(save|dump|write\w*|to_(csv|excel))\(/;
const RECORD = /\.(?:csv|tsv|txt|md|json|xls[xm]?|docx)$/i;
const APPENDED = />>\s*("[^"]*"|'[^']*'|\S+)/g;
/** What a script saves to: a name, or a variable that has it. */
const TARGETS = [
  /\bopen\(((?:(?!\bopen\()[^\n;])+?),\s*(?:mode=)?["'](?:[wa]|r\+)/g,
  /\b(?:save|to_csv|to_excel|ExcelWriter|writeFile(?:Sync)?)\(([^\n;]+?)(?:,\s*[^"'\s]|\)|$)/gm,
  /([^\n;=]+)\.write_text\(/g,
  /CHANGE_CELLS"\]?,?\s+(?:"[^"]+"|[^\s",]+),?\s+("[^"]+"|[^\s",]+)/g,
];

/** The tables and texts of which a command changes a part. A script that writes may mean any that it names. */
export async function recordsChangedBy(command: string, cwd: string): Promise<string[]> {
  const changed = filesChangedBy(command.replace(APPENDED, "")).map((file) => absolutePath(cwd, file));
  const named = Map.groupBy(await filesNamedBy(command, cwd, SCRIPT_WRITES), baseName);
  // Of the places that a name can mean, the one that has such a file.
  const meant = [...named.values()].flatMap((places) => places.find(existsSync) ?? places.slice(0, 1));
  return (named.size > 0 ? meant : changed.flatMap(filesLike)).filter((file) => RECORD.test(file));
}

/** Of these, what a command certainly changes, and does not only read. */
export async function savedAmong(files: string[], command: string): Promise<string[]> {
  const targets = TARGETS.flatMap((form) =>
    [...command.matchAll(form)].map(([, target = ""]) => target.trim()),
  );
  const variables = targets.filter((target) => /^\w+$/.test(target)).join("|");
  const assignments = RegExp(`\\b(?:${variables || "(?!)"})\\s*(?:=|in\\b)[^\\n;]+`, "g");
  const changed = filesChangedBy(command.replace(APPENDED, "")).map((file) => `"${file}"`);
  const saved = [...changed, ...targets, ...(command.match(assignments) ?? [])].join("\n");
  const found = await Promise.all(files.map((file) => filesNamedBy(saved, dirname(file))));
  return files.filter((file, place) => found[place]?.includes(file));
}
