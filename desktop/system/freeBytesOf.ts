import { statfsSync } from "node:fs";

/** The free space on the folder's disk, or 0 if the file system doesn't report it. */
export function freeBytesOf(folder: string): number {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize;
  } catch {
    return 0;
  }
}
