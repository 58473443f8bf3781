import { toBase64 } from "../../shell/base64.ts";
import { normalizedFsPath } from "../../shell/desktopBridge/fsPaths.ts";
import { type FileVersion, isSameVersion } from "./fileVersion.ts";
import { readFileBytes } from "./previewUrl.ts";

/** Hashes of what files held, by path and version. Only versions that were read or written in this window are known. */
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

/**
 * Whether the file still has the same content. Programs that sync a folder may give a file a new date without changing
 * it.
 */
export async function holdsSame(path: string, before: FileVersion, now: FileVersion): Promise<boolean> {
  if (isSameVersion(before, now)) return true;
  const known = contents.get(keyOf(path, before));
  if (known === undefined || before.size !== now.size) return false;
  const content = await readFileBytes(path).catch(() => undefined);
  if (content) await noteContent(path, now, content);
  return contents.get(keyOf(path, now)) === known;
}
