import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import { createSecretPathTest } from "../../files/secretPaths.ts";
import { checkReachable } from "../../storage/checkReachable.ts";
import { isHidden, statOf } from "./files.ts";

export const MAX_FILES = 200;
/** So far a folder is looked through for files that are new. */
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
 * The supported files at a path or below it, in name order. `others` are those that are passed over.
 */
export async function collectImportFiles(
  inputPath: string,
  supports: (name: string) => boolean,
): Promise<{ files: string[]; others: string[] }> {
  const start = absolutePath(process.cwd(), inputPath);
  await checkReachable(start);
  if (!(await statOf(start))) throw new Error(`路径不存在：${start}`);
  // The permission gate has seen the folder's path alone, not where the links inside it lead.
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
