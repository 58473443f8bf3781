import { ApiError } from "../../shell/api/localApi.ts";
import { stat } from "../../shell/desktopBridge/fileSystem.ts";

/** Tells one state of a file on disk from another. */
export interface FileVersion {
  size: number;
  mtime: string;
}

export async function readVersion(path: string): Promise<FileVersion> {
  const { size, mtime } = await stat(path);
  return { size: Number(size) || 0, mtime: String(mtime ?? "") };
}

/**
 * The file's version, or nothing when the file is gone. Throws while its drive does not answer, because the file may
 * still be there.
 */
export function presentVersion(path: string): Promise<FileVersion | undefined> {
  return readVersion(path).catch((error) => {
    if (isUnreachable(error)) throw error;
    return undefined;
  });
}

export function isUnreachable(error: unknown): boolean {
  return error instanceof ApiError && error.failure?.code === "files.unreachable";
}

export function isSameVersion(a: FileVersion | undefined, b: FileVersion | undefined): boolean {
  return a?.size === b?.size && a?.mtime === b?.mtime;
}
