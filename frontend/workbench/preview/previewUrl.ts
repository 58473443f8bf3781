import { baseName } from "../../../shared/fileNames.ts";
import { previewKey } from "../../../shared/previewKey.ts";
import { getApiBase, getApiToken } from "../../shell/api/localApi.ts";
import type { FileVersion } from "./fileVersion.ts";

/**
 * An address from which an element of the page, such as an `<img>`, loads a file. It contains the version, because the
 * browser does not load a picture again from an address that it knows.
 */
export function buildPreviewUrl(path: string, version?: FileVersion): string {
  const query = new URLSearchParams({ path, key: previewKey(path, getApiToken()) });
  if (version) query.set("version", version.mtime);
  return `${getApiBase()}/fs/preview/${encodeURIComponent(baseName(path))}?${query}`;
}

interface ReadOptions {
  signal?: AbortSignal;
  /** How many bytes to read from the beginning of the file. */
  limit?: number;
}

/** Reads a whole file, however large. Its bytes come as they are, not packed into an answer of the API. */
export async function readFileBytes(
  path: string,
  { signal, limit }: ReadOptions = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const headers: HeadersInit = limit ? { Range: `bytes=0-${limit - 1}` } : {};
  const answer = await fetch(buildPreviewUrl(path), { signal, headers });
  if (!answer.ok) throw new Error(await answer.text());
  return new Uint8Array(await answer.arrayBuffer());
}
