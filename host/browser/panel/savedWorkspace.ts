// How a workbench is written to the state file, and restored. Side chats are left out, since they end with the program.
import { type FileWorkbenchTab, MIN_PROJECT_TREE_WIDTH } from "../../../shared/browserPanel.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { listOf, recordOf } from "../../../shared/looseValues.ts";
import { log } from "../../log.ts";
import { BrowserWorkspace, sanitizeWidth } from "./BrowserWorkspace.ts";
import { explorerTitle, fileTitle, sanitizeProjectExplorerState } from "./projectExplorer.ts";
import { fileWorkbenchId } from "./workbenchIds.ts";

/**
 * The file tabs in the result are the live objects, not copies, so later changes to them show in
 * it. Of a browser tab only five fields are kept; its opener, for instance, is lost.
 */
export function saveWorkspace(workspace: BrowserWorkspace) {
  const { visible, width, registry, activeWorkbenchTabId, tabOrder, files } = workspace;
  return {
    visible,
    width,
    activeTabId: registry.getActiveTabId(),
    activeWorkbenchTabId,
    tabOrder,
    tabs: registry
      .snapshot()
      .map(({ id, url, title, lastAccessTime, isAgents }) => ({ id, url, title, lastAccessTime, isAgents })),
    files: [...files.values()],
  };
}

/** Restores a workbench's tabs without loading their pages. Tabs with a damaged record are left out. */
export function restoreWorkspace(conversationId: string, saved: unknown, width: number): BrowserWorkspace {
  const record = recordOf(saved);
  const workspace = new BrowserWorkspace(conversationId, sanitizeWidth(record.width, width));
  workspace.visible = record.visible === true;
  // Tabs come before order and selection, since both are checked below against the tabs that were
  // really restored.
  for (const tab of listOf(record.tabs).filter(isRecord)) restoreBrowserTab(workspace, tab);
  for (const file of listOf(record.files).filter(isRecord)) restoreFileTab(workspace, file);

  // `restoreFileTab` fills only `files`, so the workbench ids of file tabs are composed here.
  const restored = [...workspace.tabOrder, ...[...workspace.files.keys()].map(fileWorkbenchId)];
  const isRestored = (id: unknown): id is string => restored.includes(id as string);
  // The saved order comes first and the set keeps first occurrences. A saved order of file:2,
  // aux:9, browser:1 with browser:1, file:2 and file:3 restored becomes file:2, browser:1, file:3:
  // the side chat drops out and the unlisted file goes to the end.
  workspace.tabOrder = [...new Set([...listOf(record.tabOrder).filter(isRestored), ...restored])];
  // The registry's active browser tab is kept apart from the selected workbench tab, which may be
  // a file.
  const active = workspace.registry.get(record.activeTabId as string);
  if (active) workspace.registry.setActive(active.state.id);
  const selected = record.activeWorkbenchTabId;
  // If the selected tab did not come back, the first in the order takes its place, or null when
  // there are no tabs.
  workspace.activeWorkbenchTabId = isRestored(selected) ? selected : (workspace.tabOrder[0] ?? null);
  return workspace;
}

/** Changes a saved workbench so that it belongs to another conversation. */
export function moveSavedWorkspace(saved: unknown, conversationId: string): unknown {
  if (!isRecord(saved) || !Array.isArray(saved.files)) return saved;
  // Builds new objects and leaves `saved` untouched. Saved browser tabs carry no conversation id,
  // so only the files need changing.
  return { ...saved, files: saved.files.map((file) => ({ ...file, conversationId })) };
}

function restoreBrowserTab(workspace: BrowserWorkspace, saved: Record<string, unknown>): void {
  const { id, url, title, lastAccessTime } = saved;
  // Only the id and the address are indispensable; the other fields have defaults below.
  if (typeof id !== "string" || typeof url !== "string") return;
  // A tab that cannot be added costs only itself, and the remaining ones are still restored.
  try {
    workspace.addBrowserTab({
      id,
      url,
      title: typeof title === "string" ? title : "",
      lastAccessTime: typeof lastAccessTime === "number" ? lastAccessTime : Date.now(),
      isAgents: saved.isAgents === true,
    });
  } catch (error) {
    log("BrowserPanel", "A saved tab is left out:", (error as Error).message);
  }
}

function restoreFileTab({ files, conversationId }: BrowserWorkspace, saved: Record<string, unknown>): void {
  const { id, filePath, title } = saved;
  if (typeof id !== "string" || typeof filePath !== "string") return;
  // The conversation id comes from the workspace, whatever the record says.
  const tab: FileWorkbenchTab = {
    id,
    conversationId,
    type: "file",
    filePath,
    title: typeof title === "string" ? title : fileTitle(filePath),
    dirty: saved.dirty === true,
  };
  if (saved.isExplorer === true) {
    tab.isExplorer = true;
    // `treeWidth` must follow the spread: the tree starts at its minimum width whatever was saved.
    tab.explorerState = {
      ...sanitizeProjectExplorerState(saved.explorerState),
      treeWidth: MIN_PROJECT_TREE_WIDTH,
    };
    // Replaces the saved title, so that it agrees with the sanitized state.
    tab.title = explorerTitle(filePath, tab.explorerState);
  }
  // If two records share an id, the later one wins.
  files.set(id, tab);
}
