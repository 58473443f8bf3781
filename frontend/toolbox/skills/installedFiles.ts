import { getHistoryDir, joinPath } from "../../../shared/skills/skillFolders.ts";
import { toBase64 } from "../../shell/base64.ts";
import {
  exists,
  mkdir,
  readFile,
  readTextFile,
  writeTextFile,
} from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import type { SkillFiles } from "./skillArchive.ts";

/** The hash of each file, by its path in the skill's folder; undefined if there is no such file. */
export type Digests = Record<string, string | undefined>;

export async function digestsOf(files: SkillFiles): Promise<Digests> {
  return Object.fromEntries(
    await Promise.all([...files].map(async ([path, bytes]) => [path, await digest(bytes)] as const)),
  );
}

export async function digestsIn(skillDir: string, paths: Iterable<string>): Promise<Digests> {
  const read = async (path: string) => {
    const file = joinPath(skillDir, path);
    return [path, (await exists(file)) ? await digest(await readFile(file)) : undefined] as const;
  };
  return Object.fromEntries(await Promise.all([...new Set(paths)].map(read)));
}

async function digest(bytes: Uint8Array): Promise<string> {
  return toBase64(new Uint8Array(await crypto.subtle.digest("SHA-256", bytes as Uint8Array<ArrayBuffer>)));
}

/** The hashes of the files of the last installed package. Empty for a skill that the user has written himself. */
export async function readInstalled(skillDir: string): Promise<Digests> {
  return readTextFile(await recordOf(skillDir)).then(JSON.parse, () => ({}));
}

export async function noteInstalled(skillDir: string, digests: Digests): Promise<void> {
  const record = await recordOf(skillDir);
  await mkdir(getHistoryDir(await homeDir(), skillDir), { recursive: true });
  await writeTextFile(record, JSON.stringify(digests));
}

async function recordOf(skillDir: string): Promise<string> {
  return joinPath(getHistoryDir(await homeDir(), skillDir), "installed.json");
}
