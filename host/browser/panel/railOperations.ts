/*
 * Opens, selects, updates and closes the tabs of a conversation's workbench, handling file, folder
 * and side-chat tabs itself and passing browser tabs on to `tabs`. Work done here waits for the
 * conversation's workspace and then changes that shared object in place. Where the selection
 * changes, the steps run in a fixed order: select the tab, let the screen follow, then commit or
 * emit, so that the returned snapshot describes the finished change.
 */
import { randomUUID } from "node:crypto";
import { resolve } from "node:path";
import { showFileDialog } from "../../../desktop/system/fileDialogs.ts";
import type { FileWorkbenchTab } from "../../../shared/browserPanel.ts";
import type { BrowserWorkspace } from "./BrowserWorkspace.ts";
import type { PanelParts } from "./PanelParts.ts";
import {
  defaultProjectExplorerState,
  explorerTitle,
  fileTitle,
  sanitizeProjectExplorerState,
} from "./projectExplorer.ts";
import type { TabOperations } from "./tabOperations.ts";
import { auxWorkbenchId, fileWorkbenchId, parseBrowserWorkbenchId } from "./workbenchIds.ts";

/** A key that is equal for two spellings of one file's path. */
function normalizeFileKey(path: string): string {
  // Linux keeps names apart that differ only in case, so the case stays there. Elsewhere
  // "/Work/A.ts" and "/work/a.ts" give one key. The key serves comparison only; a tab stores the
  // path in its own spelling.
  return process.platform === "linux" ? resolve(path) : resolve(path).toLowerCase();
}

/** Operations on the panel's row of tabs, and on the tabs that show no web page: files, folders and side chats. */
export function railOperations({ workbenches, screen, pages }: PanelParts, tabs: TabOperations) {
  // Opens the panel too if it was hidden, which `activateWorkbenchTab` does not do. The keyboard
  // stays where it is, and committing or emitting is left to the caller.
  function reveal(workspace: BrowserWorkspace, workbenchId: string): void {
    workspace.select(workbenchId);
    workspace.visible = true;
    screen.attachActiveView(workspace, false);
  }

  function findFile({ files }: BrowserWorkspace, path: string, isExplorer: boolean) {
    const key = normalizeFileKey(path);
    // A plain file tab has no `isExplorer` at all, hence the `Boolean`. A folder tab never matches
    // a search for a file, even with an equal path.
    return [...files.values()].find(
      (tab) => Boolean(tab.isExplorer) === isExplorer && normalizeFileKey(tab.filePath) === key,
    );
  }

  function addFile({ files, conversationId }: BrowserWorkspace, path: string, isExplorer: boolean) {
    const filePath = resolve(path);
    const explorerState = defaultProjectExplorerState();
    // Spreading `false` adds nothing, so a plain file tab carries neither `isExplorer` nor
    // `explorerState`.
    const tab: FileWorkbenchTab = {
      id: randomUUID(),
      conversationId,
      type: "file",
      filePath,
      title: isExplorer ? explorerTitle(filePath, explorerState) : fileTitle(filePath),
      dirty: false,
      ...(isExplorer && { isExplorer, explorerState }),
    };
    files.set(tab.id, tab);
    return tab;
  }

  async function openFile(filePath: string, conversationId?: string) {
    const workspace = await workbenches.requireWorkspace(conversationId);
    // Opening a file a second time selects the tab it already has, which keeps its id and its
    // `dirty` mark.
    const tab = findFile(workspace, filePath, false) ?? addFile(workspace, filePath, false);
    reveal(workspace, fileWorkbenchId(tab.id));
    return workbenches.commit(workspace);
  }

  return {
    openFile,

    /** Lets the user pick a file, and opens it. */
    async openLocalFile(defaultPath?: string, conversationId?: string) {
      // Found before the dialog opens: the user may turn to another conversation while it is open.
      const workspace = await workbenches.requireWorkspace(conversationId);
      const dialog = {
        title: "从资源管理器打开文件",
        ...(defaultPath && { defaultPath: resolve(defaultPath) }),
      };
      // A dialog that yields no path leaves `chosen` undefined; the workbench then stays unchanged
      // and only a snapshot is returned.
      const [chosen] = (await showFileDialog(false, dialog)) ?? [];
      return chosen
        ? openFile(chosen, workspace.conversationId)
        : workbenches.snapshot(workspace.conversationId);
    },

    async openFileExplorer(rootPath: string, conversationId?: string, reuseExisting = true) {
      const workspace = await workbenches.requireWorkspace(conversationId);
      // `||` rather than `??`, because `reuseExisting` may make the left side `false`, and that
      // too must lead to a new tab. Without reuse, one folder can have several tabs.
      const tab =
        (reuseExisting && findFile(workspace, rootPath, true)) || addFile(workspace, rootPath, true);
      reveal(workspace, fileWorkbenchId(tab.id));
      return workbenches.commit(workspace);
    },

    /** Opens a side chat, or selects its tab if it is open already. The tab then keeps its title. */
    async openAuxChat(auxConversationId: string, title: string, conversationId?: string) {
      const workspace = await workbenches.requireWorkspace(conversationId);
      const { auxChats } = workspace;
      const known = [...auxChats.values()].find((tab) => tab.auxConversationId === auxConversationId);
      const id = known?.id ?? randomUUID();
      if (!known) {
        auxChats.set(id, {
          id,
          conversationId: workspace.conversationId,
          type: "aux",
          auxConversationId,
          title,
        });
      }
      reveal(workspace, auxWorkbenchId(id));
      // Emitted rather than committed: a side chat is not among the tabs that `saveWorkspace`
      // writes.
      return workbenches.emitSnapshot(workspace.conversationId);
    },

    async updateProjectExplorer(workbenchTabId: string, update: unknown, conversationId?: string) {
      const workspace = await workbenches.requireWorkspace(conversationId);
      const tab = workspace.file(workbenchTabId);
      // The tab of a plain file is refused as well, since it has no explorer state to update.
      if (!tab?.isExplorer) throw new Error("项目标签不存在");
      tab.explorerState = sanitizeProjectExplorerState(update, tab.explorerState);
      // The title is derived from the state, so it has to be computed after the new state is in
      // place.
      tab.title = explorerTitle(tab.filePath, tab.explorerState);
      return workbenches.commit(workspace);
    },

    async activateWorkbenchTab(workbenchTabId: string, conversationId?: string) {
      const workspace = await workbenches.requireWorkspace(conversationId);
      // Checked before the kind of tab is looked at, so an unknown id of any kind fails here.
      if (!workspace.tabOrder.includes(workbenchTabId)) throw new Error("工作台标签不存在");
      const browserTabId = parseBrowserWorkbenchId(workbenchTabId);
      // Passes the id of the workspace just checked, because `conversationId` may have been
      // omitted and the active conversation may change meanwhile.
      if (browserTabId) return tabs.activateTab(browserTabId, workspace.conversationId);
      workspace.select(workbenchTabId);
      screen.attachActiveView(workspace, false);
      return workbenches.commit(workspace);
    },

    async closeWorkbenchTab(workbenchTabId: string, conversationId?: string) {
      const browserTabId = parseBrowserWorkbenchId(workbenchTabId);
      // Closing a browser tab may first ask the user about text he has typed, so the tab can still
      // be there afterwards.
      if (browserTabId) return tabs.closeTab(browserTabId, conversationId);
      const workspace = await workbenches.requireWorkspace(conversationId);
      // The right-hand neighbour moves into the freed place and is chosen, otherwise the left-hand
      // one. With A, B, C, closing B (place 1) gives C; closing C (place 2) finds nothing there
      // and gives B.
      workspace.remove(workbenchTabId, (order, place) => order[place] ?? order[place - 1]);
      // The tab chosen next may be a browser tab whose page is not loaded, so its page is made
      // ready before the screen attaches it.
      pages.ensureActiveBrowserView(workspace);
      screen.attachActiveView(workspace, true);
      return workbenches.commit(workspace);
    },

    async setFileDirty(workbenchTabId: string, dirty: boolean, conversationId?: string) {
      const workspace = await workbenches.requireWorkspace(conversationId);
      const tab = workspace.file(workbenchTabId);
      // An unknown id is ignored here instead of raising an error, and anything but a real `true`
      // counts as not dirty.
      if (tab) tab.dirty = dirty === true;
      return workbenches.commit(workspace);
    },
  };
}
