import { joinPath, parsePath } from "../../shell/desktopBridge/fsPaths.ts";

/** Adds a folder, and those on the way to it, to the open folders of a tree. They stand at the end, as opened last. */
export function withFolderOpen(expandedPaths: readonly string[], rootPath: string, folder: string): string[] {
  const root = parsePath(rootPath);
  const names = parsePath(folder).segments.slice(root.segments.length);
  const way = names.map((_, place) => joinPath(root, [...root.segments, ...names.slice(0, place + 1)]));
  return [...expandedPaths.filter((path) => !way.includes(path)), ...way];
}
