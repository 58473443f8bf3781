import type { WorkbenchTab } from "../../../shared/browserPanel.ts";
import { normalizedFsPath } from "../../shell/desktopBridge/fsPaths.ts";

/** The file that a tab shows; an explorer has none until one is selected. */
export function shownFileOf(tab: WorkbenchTab): string | undefined {
  if (tab.type !== "file") return undefined;
  return (tab.isExplorer ? tab.explorerState?.selectedFilePath : tab.filePath) || undefined;
}

/** The unsaved files that closing the tab would lose: for an explorer, all those in its folder. */
export function unsavedFilesOf(tab: WorkbenchTab, unsaved: readonly string[]): string[] {
  if (tab.type !== "file") return [];
  const place = normalizedFsPath(tab.filePath);
  const shown = normalizedFsPath(shownFileOf(tab) ?? "");
  return unsaved.filter(
    (path) =>
      path === shown || (tab.isExplorer && /^[\\/]/.test(path.slice(place.length)) && path.startsWith(place)),
  );
}
