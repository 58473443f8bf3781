/*
 * Finds or opens an explorer whose root holds the folder, then unfolds the tree down to it and
 * clears the selected file, so that the tree is shown and not a file.
 */
import type { FileWorkbenchTab, WorkbenchTab } from "../../../shared/browserPanel.ts";
import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { isWorkspacePath, parsePath } from "../../shell/desktopBridge/fsPaths.ts";
import { withFolderOpen } from "../paths/withFolderOpen.ts";

/** Shows a folder of the breadcrumb above a file in an explorer tab: an open one that holds it, or a new one. */
export async function navigateFromFileTab(
  directoryPath: string,
  workspaceRoot: string | null,
): Promise<void> {
  const { snapshot, activateWorkbenchTab, updateProjectExplorer, openFileExplorer } =
    useBrowserPanelStore.getState();
  // True if `directoryPath` lies within `root`. With the workspace `/p`, the folder `/p/src` opens
  // an explorer on `/p`, while `/q` gets one on itself.
  const holdsFolder = (root: string) => isWorkspacePath(parsePath(directoryPath), parsePath(root));
  const isExplorerOfFolder = (tab: WorkbenchTab): tab is FileWorkbenchTab =>
    tab.type === "file" && tab.isExplorer === true && holdsFolder(tab.filePath);

  const open = snapshot.workbenchTabs.find(isExplorerOfFolder);
  if (open) await activateWorkbenchTab(open.id);
  else await openFileExplorer(workspaceRoot && holdsFolder(workspaceRoot) ? workspaceRoot : directoryPath);
  // The state is read again, because `snapshot` dates from before the await and lacks a newly
  // opened tab.
  const explorer = useBrowserPanelStore.getState().snapshot.workbenchTabs.find(isExplorerOfFolder);
  if (!explorer) return;
  await updateProjectExplorer(explorer.id, {
    expandedDirectoryPaths: withFolderOpen(
      explorer.explorerState?.expandedDirectoryPaths ?? [],
      explorer.filePath,
      directoryPath,
    ),
    selectedFilePath: "",
  });
}
