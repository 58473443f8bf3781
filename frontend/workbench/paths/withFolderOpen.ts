import { joinPath, parsePath } from "../../shell/desktopBridge/fsPaths.ts";

/** Opens a folder in a root's tree, with those on the way to it. Opened last, they count as the most recent. */
export function withFolderOpen(expandedPaths: readonly string[], rootPath: string, folder: string): string[] {
  const root = parsePath(rootPath);
  const names = parsePath(folder).segments.slice(root.segments.length);
  const way = names.map((_, place) => joinPath(root, [...root.segments, ...names.slice(0, place + 1)]));
  return [...expandedPaths.filter((path) => !way.includes(path)), ...way];
}
