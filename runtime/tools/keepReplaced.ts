import { hash } from "node:crypto";
import { readFile, rm, stat } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { splitCommandLine } from "../../shared/splitCommandLine.ts";
import { absolutePath } from "./paths.ts";

/** A copy of a larger file would hold up the command. */
const LARGEST = 25 * 2 ** 20;

interface Options {
  cwd: string;
  /** Answers where the copy lies: in a folder of its own. */
  copyFile: (file: string) => Promise<string>;
}

/**
 * Runs a command line, and keeps a copy of each file that it names and has replaced or deleted: nobody else would have it.
 * Answers where the copies lie.
 */
export async function keepReplaced<Result>(
  command: string,
  { cwd, copyFile }: Options,
  run: () => Promise<Result>,
): Promise<{ result: Result; copies: string[] }> {
  const before = await filesNamedIn(command, cwd);
  const copies = new Map<string, string>();
  for (const file of before.keys()) copies.set(file, await copyFile(file));
  try {
    const result = await run();
    // What the command has only moved or copied lies at another place that it names.
    const present = new Set(before.size > 0 ? (await filesNamedIn(command, cwd)).values() : []);
    const lost = [...before].filter(([, content]) => !present.has(content));
    const kept = lost.map(([file]) => copies.get(file) as string);
    for (const [file] of lost) copies.delete(file);
    return { result, copies: kept };
  } finally {
    for (const copy of copies.values()) await rm(dirname(copy), { recursive: true, force: true });
  }
}

/** With their hashes. Those in a folder that the command names, too: `cp offer.docx Sales` replaces Sales/offer.docx. */
async function filesNamedIn(command: string, cwd: string): Promise<Map<string, string>> {
  const names = namesIn(command);
  const paths = names.map((name) => absolutePath(cwd, name));
  const areFolders = await Promise.all(paths.map(async (path) => (await kindOf(path))?.isDirectory()));
  const folders = paths.filter((_, at) => areFolders[at]);
  const inFolders = folders.flatMap((folder) =>
    names.flatMap((name) => [absolutePath(folder, name), absolutePath(folder, basename(name))]),
  );
  const files = new Map<string, string>();
  for (const file of new Set([...paths, ...inFolders])) {
    const found = await kindOf(file);
    if (!found?.isFile() || found.size > LARGEST) continue;
    const bytes = await readFile(file).catch(() => undefined);
    if (bytes) files.set(file, hash("sha256", bytes));
  }
  return files;
}

const kindOf = (path: string) => stat(path).catch(() => undefined);

/** The words of a command line, and those of a script in it. An output or a value may be joined to its sign. */
function namesIn(command: string): string[] {
  const words = splitCommandLine(command).flat(2);
  const quoted = [...command.matchAll(/(["'])(.+?)\1/g)].map(([, , text = ""]) => text);
  const names = [...words, ...quoted].map((word) => word.replace(/^(?:[\d&]?[<>]+[&|]?|[-\w]+=)/, ""));
  return [...new Set(names)].filter((name) => name !== "");
}
