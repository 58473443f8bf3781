import { isAbsolute, relative, resolve, sep } from "node:path";

/** Whether a path is the folder itself or lies below it. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(resolve(folder), resolve(path));
  // An absolute one leads to another drive.
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
