import { isAbsolute, relative, resolve, sep } from "node:path";
import { composed } from "../../shared/composed.ts";

/** Whether a path is the folder itself or lies below it. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(composed(resolve(folder)), composed(resolve(path)));
  // `relative` returns an absolute path if the two lie on different drives.
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
