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

export function isSameVersion(a: FileVersion | undefined, b: FileVersion | undefined): boolean {
  return a?.size === b?.size && a?.mtime === b?.mtime;
}
