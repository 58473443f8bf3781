import { baseName } from "../../../shared/fileNames.ts";
import { isWorkspacePath, joinPath, type ParsedPath, parsePath } from "../../shell/desktopBridge/fsPaths.ts";

export interface Breadcrumb {
  label: string;
  /** Where a click leads. */
  path: string;
  isCurrent: boolean;
}

/**
 * The names on the way to a file, from the workspace if the file lies in it, else from its drive. The last one is the
 * file itself.
 */
export function buildWorkspaceBreadcrumbs(
  currentPath: string,
  workspaceRoot: string,
  workspaceLabel: string,
): Breadcrumb[] {
  const current = parsePath(currentPath);
  const workspace = parsePath(workspaceRoot);
  if (!isWorkspacePath(current, workspace)) {
    const crumbs = crumbsBelow({ ...current, segments: [] }, current.segments);
    if (!current.root) return crumbs;
    return [{ label: current.root, path: current.root, isCurrent: crumbs.length === 0 }, ...crumbs];
  }
  const below = current.segments.slice(workspace.segments.length);
  return [
    { label: workspaceLabel, path: workspaceRoot, isCurrent: false },
    ...(below.length > 0
      ? crumbsBelow(workspace, below)
      : [{ label: baseName(currentPath), path: currentPath, isCurrent: true }]),
  ];
}

function crumbsBelow(start: ParsedPath, names: readonly string[]): Breadcrumb[] {
  return names.map((label, place) => ({
    label,
    path: joinPath(start, [...start.segments, ...names.slice(0, place + 1)]),
    isCurrent: place === names.length - 1,
  }));
}
