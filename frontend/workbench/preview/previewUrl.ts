import { baseName } from "../../../shared/fileNames.ts";
import { previewKey } from "../../../shared/previewKey.ts";
import { getApiBase, getApiToken } from "../../shell/api/localApi.ts";
import type { FileVersion } from "./fileVersion.ts";

/**
 * An address at which the page's own elements load a file. The version makes it another one after a change: a picture
 * under a known address is not loaded again.
 */
export function buildPreviewUrl(path: string, version?: FileVersion): string {
  const query = new URLSearchParams({ path, key: previewKey(path, getApiToken()) });
  if (version) query.set("version", version.mtime);
  return `${getApiBase()}/fs/preview/${encodeURIComponent(baseName(path))}?${query}`;
}

interface ReadOptions {
  signal?: AbortSignal;
  /** How much to read of its beginning. */
  limit?: number;
}

/** A whole file, however large: it comes as it is, not packed into an answer of the API. */
export async function readFileBytes(
  path: string,
  { signal, limit }: ReadOptions = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const headers: HeadersInit = limit ? { Range: `bytes=0-${limit - 1}` } : {};
  const answer = await fetch(buildPreviewUrl(path), { signal, headers });
  if (!answer.ok) throw new Error(await answer.text());
  return new Uint8Array(await answer.arrayBuffer());
}
