import { randomUUID } from "node:crypto";
import type { View } from "../../../../desktop/views/View.ts";
import type { BrowserTabState } from "../../../../shared/browserPanel.ts";
import type { BrowserPanelController } from "../../panel/BrowserPanelController.ts";
import type { DownloadResult } from "../../sites/BrowserDownloadManager.ts";
import type { EmbeddedTool, TabTool, Workplace } from "./EmbeddedTool.ts";

const USER_IS_WRITING =
  "用户在这个页面中输入了内容，离开会使其丢失。请在新标签中继续（open 会自动打开新标签），或先询问用户。";
const LONGEST_LOAD_MS = 600_000;

const withoutFocus = { focus: false };

/** They go through the panel, so that it shows what the agent does. */
export const tabTools: Record<string, TabTool> = {
  async open({ url }, place) {
    const { panel, conversationId, tab } = place;
    if (!tab.state) {
      return openTab(url, place, tab.hasBegun ? "原来的标签已被关闭，已在新标签中打开。" : undefined);
    }
    const { tabId } = await tab.page();
    if (panel.hasUserEntries(tabId, conversationId)) {
      return openTab(url, place, "用户在原来的页面中输入了内容，因此保留该页面，已在新标签中打开。");
    }
    const file = await savingFile(panel, async (watch) => {
      watch(await panel.getTabWebContents(tabId, conversationId));
      await panel.navigate(tabId, url, conversationId, { ...withoutFocus, needsPage: true });
    });
    return { ...told(tab.state), ...toldOfFile(file) };
  },

  tab_new: ({ url }, place) => openTab(url, place),

  async tab_list(_input, { panel, conversationId, tab }) {
    const { tabs, activeTabId } = panel.getSessionSnapshot(conversationId);
    const present = tab.state?.id;
    return {
      tabs: tabs.map(({ id, title, url }) => ({
        tab: id,
        title,
        url,
        active: id === present,
        shownToUser: id === activeTabId,
      })),
    };
  },

  async tab_switch({ tab: wanted = "" }, { panel, conversationId, tab }) {
    if (panel.isUserBusy(tab.state?.id, conversationId))
      await panel.getTabWebContents(wanted, conversationId);
    else await panel.activateTab(wanted, conversationId, true, withoutFocus);
    tab.moveTo(wanted);
    return told(tab.state);
  },

  async tab_close({ tab: wanted }, { panel, conversationId, tab }) {
    const closed = wanted ?? (await tab.page()).tabId;
    if (panel.hasUserEntries(closed, conversationId)) throw new Error(USER_IS_WRITING);
    tab.leave(closed);
    await panel.closeAgentTab(closed, tab.state?.id, conversationId);
    return { closed, ...told(tab.state) };
  },

  async reload(_input, { panel, conversationId, tab }) {
    const { tabId, view } = await tab.page();
    if (view.hasUserEntries) throw new Error(USER_IS_WRITING);
    await tab.following(view, () => panel.reload(tabId, conversationId, withoutFocus));
    return { success: true };
  },
};

export const historyTools: Record<string, EmbeddedTool> = {
  back: go("goBack", "没有可以返回的页面"),
  forward: go("goForward", "没有可以前进的页面"),
};

function go(direction: "goBack" | "goForward", failure: string): EmbeddedTool {
  return async (_input, page, { panel, conversationId, tab, tabId }) => {
    if (page.view.hasUserEntries) throw new Error(USER_IS_WRITING);
    const hasGone = await tab.following(page.view, () =>
      panel[direction](tabId, conversationId, withoutFocus),
    );
    if (!hasGone) throw new Error(failure);
    await page.arrival();
    return { success: true };
  };
}

async function openTab(url: string | undefined, place: Workplace, note?: string): Promise<unknown> {
  const { panel, conversationId, tab } = place;
  const before = tab.state;
  const id = randomUUID();
  const behind = panel.isUserBusy(before?.id, conversationId);
  const isForeground = panel.isForegroundSession(conversationId);
  const options = { ...withoutFocus, id, behind };
  const file = await savingFile(panel, async (onPage) => {
    await panel.createTab(url, conversationId, isForeground, true, { ...options, onPage });
  });
  if (file) {
    // The tab has nothing to show.
    await panel.closeAgentTab(id, before?.id, conversationId);
    return toldOfFile(file);
  }
  tab.moveTo(id);
  const { state } = tab;
  if (state?.loadError) throw new Error(state.loadError.description);
  return { ...told(state), ...(note && { note }) };
}

/** Runs a load. A file that comes in place of a page is saved without a question: nobody may be there to answer it. */
async function savingFile(
  panel: BrowserPanelController,
  load: (watch: (view: View) => void) => Promise<void>,
): Promise<DownloadResult | undefined> {
  const noFile = new Error("No download");
  let watched: View | undefined;
  let download: Promise<DownloadResult> | undefined;
  const failure = await load((view) => {
    watched = view;
    download = panel.waitForNextDownload(view.id, undefined, LONGEST_LOAD_MS);
    download.catch(() => {});
  }).catch((error: Error) => error);
  if (watched) panel.cancelNextDownload(watched.id, noFile);
  const file = await download?.catch((error) => {
    if (error !== noFile) throw error;
    return undefined;
  });
  if (failure && !file) throw failure;
  return file;
}

function told(tab: BrowserTabState | undefined) {
  return tab && { tab: tab.id, title: tab.title, url: tab.url };
}

function toldOfFile(file: DownloadResult | undefined) {
  return file && { downloaded: file.path, bytes: file.receivedBytes };
}
