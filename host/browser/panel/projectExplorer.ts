/*
 * Merges loosely typed updates into the state of a project explorer and derives tab titles from
 * paths; it holds no state itself, but takes one in and returns a new one.
 */
import { basename } from "node:path";
import {
  MAX_PROJECT_TREE_WIDTH,
  MIN_PROJECT_TREE_WIDTH,
  type ProjectExplorerState,
} from "../../../shared/browserPanel.ts";
import { isRecord } from "../../../shared/isRecord.ts";

const MAX_EXPANDED_FOLDERS = 300;
const MAX_FILTER_LENGTH = 160;

export function defaultProjectExplorerState(): ProjectExplorerState {
  return { expandedDirectoryPaths: [], filterQuery: "", treeWidth: 260 };
}

/**
 * Applies an update that comes from the page: members of the right type are taken over, within limits; the others stay
 * as they were.
 */
export function sanitizeProjectExplorerState(
  update: unknown,
  current = defaultProjectExplorerState(),
): ProjectExplorerState {
  // A copy, so that the changes below leave `current` untouched.
  const next = { ...current };
  if (!isRecord(update)) return next;
  const { selectedFilePath, expandedDirectoryPaths, filterQuery, treeWidth } = update;
  // A string selects, null or an explicit undefined clears, and a missing key keeps the selection.
  if (typeof selectedFilePath === "string") next.selectedFilePath = selectedFilePath;
  else if ("selectedFilePath" in update && (selectedFilePath ?? null) === null) delete next.selectedFilePath;
  if (Array.isArray(expandedDirectoryPaths)) {
    // Duplicates go before the cut, so they use up none of the 300 places.
    const paths = new Set(expandedDirectoryPaths.filter((path) => typeof path === "string"));
    next.expandedDirectoryPaths = [...paths].slice(0, MAX_EXPANDED_FOLDERS);
  }
  if (typeof filterQuery === "string") next.filterQuery = filterQuery.slice(0, MAX_FILTER_LENGTH);
  // NaN would pass through `Math.min` and `Math.max` unchanged.
  if (typeof treeWidth === "number" && Number.isFinite(treeWidth)) {
    next.treeWidth = Math.min(
      MAX_PROJECT_TREE_WIDTH,
      Math.max(MIN_PROJECT_TREE_WIDTH, Math.round(treeWidth)),
    );
  }
  return next;
}

export function explorerTitle(rootPath: string, { selectedFilePath }: ProjectExplorerState): string {
  // The root `/` has an empty base name and gets the fallback.
  return basename(selectedFilePath || rootPath) || "项目";
}

export function fileTitle(filePath: string): string {
  return basename(filePath) || "未命名文件";
}
