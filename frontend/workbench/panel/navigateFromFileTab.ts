import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";

/** Shows a folder from a file's breadcrumb in the conversation's explorer. */
export async function navigateFromFileTab(
  directoryPath: string,
  workspaceRoot: string | null,
): Promise<void> {
  const { snapshot, activateWorkbenchTab, updateProjectExplorer, openFileExplorer } =
    useBrowserPanelStore.getState();
  const explorer = snapshot.workbenchTabs.find((tab) => tab.type === "file" && tab.isExplorer);
  if (explorer?.type !== "file") {
    if (workspaceRoot) await openFileExplorer(workspaceRoot);
    return;
  }
  await activateWorkbenchTab(explorer.id);
  // Opened last, it counts as the most recent.
  const others = (explorer.explorerState?.expandedDirectoryPaths ?? []).filter(
    (path) => path !== directoryPath,
  );
  await updateProjectExplorer(explorer.id, {
    expandedDirectoryPaths: [...others, directoryPath],
    selectedFilePath: "",
  });
}
