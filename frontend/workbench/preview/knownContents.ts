import { toBase64 } from "../../shell/base64.ts";
import { normalizedFsPath } from "../../shell/desktopBridge/fsPaths.ts";
import { type FileVersion, isSameVersion } from "./fileVersion.ts";
import { readFileBytes } from "./previewUrl.ts";

/** What files held in the versions that were read or written here, as hashes. */
const contents = new Map<string, string>();

const keyOf = (path: string, { size, mtime }: FileVersion) =>
  [normalizedFsPath(path), size, mtime].join("\n");

async function hashOf(content: string | Uint8Array): Promise<string> {
  const bytes = typeof content === "string" ? new TextEncoder().encode(content) : content;
  return toBase64(new Uint8Array(await crypto.subtle.digest("SHA-256", bytes as BufferSource)));
}

export async function noteContent(
  path: string,
  version: FileVersion,
  content: string | Uint8Array,
): Promise<void> {
  contents.set(keyOf(path, version), await hashOf(content));
}

/** Whether it holds what it did: the programs that sync a folder give a file another time without changing it. */
export async function holdsSame(path: string, before: FileVersion, now: FileVersion): Promise<boolean> {
  if (isSameVersion(before, now)) return true;
  const known = contents.get(keyOf(path, before));
  if (known === undefined || before.size !== now.size) return false;
  const content = await readFileBytes(path).catch(() => undefined);
  if (content) await noteContent(path, now, content);
  return contents.get(keyOf(path, now)) === known;
}
