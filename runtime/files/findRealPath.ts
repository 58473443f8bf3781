import { realpath as followLinks } from "node:fs";
import { realpath } from "node:fs/promises";
import { promisify } from "node:util";

const followLinkByLink = promisify(followLinks);

/**
 * Resolves all links in a path. On some Windows drives, such as RAM disks and shared folders, `realpath` fails, and the
 * links are followed one by one.
 */
export const findRealPath: (path: string) => Promise<string> =
  process.platform === "win32"
    ? (path) => realpath(path).catch(() => followLinkByLink(path))
    : (path) => realpath(path);
