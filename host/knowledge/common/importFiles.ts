import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import { createSecretPathTest } from "../../files/secretPaths.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import { isHidden, statOf } from "./files.ts";

export const MAX_FILES = 200;
/**
 * How many files of a folder are looked at. That is far more than one import takes in, because most of them may have
 * been imported before.
 */
const MOST_LOOKED_AT = 20_000;
export const MAX_FILE_BYTES = 10 * 2 ** 20;
export const MAX_TOTAL_BYTES = 200 * 2 ** 20;
export const DEFAULT_IMPORT_CATEGORY = "inbox";
export const TOO_MANY_FILES = `一次最多导入 ${MAX_FILES} 个文件`;

export function checkFileCount(files: readonly unknown[]): void {
  if (files.length === 0) throw new Error("请选择文件");
  if (files.length > MAX_FILES) throw new Error(TOO_MANY_FILES);
}

/**
 * Returns the supported files at a path or below it, sorted by name, and in `others` those whose format is not
 * supported.
 */
export async function collectImportFiles(
  inputPath: string,
  supports: (name: string) => boolean,
): Promise<{ files: string[]; others: string[] }> {
  const start = absolutePath(process.cwd(), inputPath);
  await checkReachable(start);
  if (!(await statOf(start))) throw new Error(`路径不存在：${start}`);
  // The permission check has seen only the path of the folder. Links inside it may lead to files with secrets, which
  // must not be imported.
  const holdsSecrets = createSecretPathTest(process.cwd());
  const files: string[] = [];
  const others: string[] = [];
  const visitedFolders = new Set<string>();

  const visit = async (path: string): Promise<void> => {
    const stats = await statOf(path);
    if (stats?.isFile() && !supports(path)) others.push(path);
    else if (stats?.isFile() && !(await holdsSecrets(path))) files.push(path);
    if (!stats?.isDirectory()) return;
    const realFolder = await realpath(path).catch(() => path);
    if (visitedFolders.has(realFolder)) return;
    visitedFolders.add(realFolder);
    const names = await readdir(path).catch(() => []);
    for (const name of names.sort((left, right) => left.localeCompare(right))) {
      if (files.length >= MOST_LOOKED_AT) return;
      if (!isHidden(name)) await visit(join(path, name));
    }
  };
  await visit(start);
  return { files, others };
}
