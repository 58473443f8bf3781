import { realpath as followLinks } from "node:fs";
import { realpath } from "node:fs/promises";
import { promisify } from "node:util";

const followLinkByLink = promisify(followLinks);

/** Where a path leads, past all links. Windows itself can't tell on some drives, such as RAM disks and shared folders. */
export const findRealPath: (path: string) => Promise<string> =
  process.platform === "win32"
    ? (path) => realpath(path).catch(() => followLinkByLink(path))
    : (path) => realpath(path);
