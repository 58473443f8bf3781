import { globSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { baseName, extensionOf } from "../../shared/fileNames.ts";
import { splitCommandLine } from "../../shared/splitCommandLine.ts";
import { absolutePath } from "./paths.ts";

const NAMES = /(["'`])([^"'`\n]+\.\w{1,5})\1|[^\s"'`=()<>|;&,]+\.[a-z]\w{0,4}\b(?!\()/gi;
const FOLDERS = /(["'])((?:[~/$]|[a-z]:|(?<=\bcd\s+.))[^"'\n]+)\1|(?<=\bcd\s+)[^\s"';&]+/gi;
const SCRIPT = /\.(?:py|[cm]?js|sh|ps1)$/i;

/** More would hold up the command. */
const MOST_FILES = 50;
const MOST_FOLDERS = 5;

export function scriptsNamedBy(command: string, cwd: string): string[] {
  const scripts = namesIn(command).filter((name) => SCRIPT.test(name));
  return scripts.slice(0, MOST_FILES).map((name) => absolutePath(cwd, name));
}

/** The files that a command line or its scripts name. With `having` only where one of these texts has that. */
export async function filesNamedBy(command: string, cwd: string, having = /^/): Promise<string[]> {
  const texts = scriptsNamedBy(command, cwd).map((path) => readFile(path, "utf8").catch(() => ""));
  const all = [command, withPlainQuotes(command), ...(await Promise.all(texts))];
  if (!all.some((text) => having.test(text))) return [];
  const folders = [cwd, ...all.flatMap(foldersIn).flatMap((folder) => filesLike(absolutePath(cwd, folder)))];
  const names = [...new Set(all.flatMap(namesIn))].slice(0, MOST_FILES);
  // Where a script puts folder and name together, the name alone stands in that folder.
  const ways = names.flatMap((name) => [name, baseName(name)]);
  const files = [...new Set(folders)]
    .slice(0, MOST_FOLDERS)
    .flatMap((folder) => ways.flatMap((name) => filesLike(absolutePath(folder, name)).slice(0, MOST_FILES)));
  return [...new Set(files)];
}

/** The files that a name like `Price*.xlsx` stands for; any other name stands for itself. */
export function filesLike(path: string): string[] {
  return /[*?]/.test(path) && !path.includes("**") ? globSync(path) : [path];
}

/** `~/"My offers"` and `~/My\ offers` become `"~/My offers"`. */
function withPlainQuotes(command: string): string {
  const words = splitCommandLine(command).flat(2);
  return words.map((word) => (word.includes(" ") ? `"${word.replace(/^\w+=/, "")}"` : word)).join("\n");
}

function foldersIn(text: string): string[] {
  const found = [...text.slice(0, 100_000).matchAll(FOLDERS)].map(([whole, , quoted]) => quoted ?? whole);
  return found.filter((path) => !extensionOf(path));
}

function namesIn(text: string): string[] {
  return [...text.slice(0, 100_000).matchAll(NAMES)].map(([whole, , quoted]) => quoted ?? whole);
}
