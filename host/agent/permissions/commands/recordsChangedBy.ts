import { filesChangedBy } from "../../../../runtime/tools/filesChangedBy.ts";

export const SCRIPT_WRITES = /CHANGE_CELLS|\b(save|dump|write\w*|to_(csv|excel))\(/;
const KIND = "\\.(?:csv|tsv|txt|md|json|xls[xm]?|docx)";
const NAMES = new RegExp(`(?<=(["']))[^"'\\n]+${KIND}(?=\\1)|[^\\s"'=(]+${KIND}(?![\\w"'])`, "gi");
const APPENDED = />>\s*("[^"]*"|'[^']*'|\S+)/g;

/** The tables and texts of which a command line changes a part. A script that writes may mean any that it names. */
export function recordsChangedBy(commandLine: string): string[] {
  if (!SCRIPT_WRITES.test(commandLine))
    return filesChangedBy(commandLine.replace(APPENDED, "")).filter((file) => file.match(NAMES));
  const [, , folder = ""] = /\bcd\s+(["']?)([^"'\n;&]+)\1/.exec(commandLine) ?? [];
  const names = commandLine.match(NAMES) ?? [];
  return names.map((name) => (folder && !/^([~/\\]|[a-z]:)/i.test(name) ? `${folder.trim()}/${name}` : name));
}
