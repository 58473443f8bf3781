import type { WorkbenchTab } from "../../../shared/browserPanel.ts";

/** The file that a tab shows; an explorer has none until one is selected. */
export function shownFileOf(tab: WorkbenchTab): string | undefined {
  if (tab.type !== "file") return undefined;
  return (tab.isExplorer ? tab.explorerState?.selectedFilePath : tab.filePath) || undefined;
}
