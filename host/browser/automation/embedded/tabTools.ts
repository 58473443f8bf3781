import { randomUUID } from "node:crypto";
import type { View } from "../../../../desktop/views/View.ts";
import type { BrowserTabState } from "../../../../shared/browserPanel.ts";
import { isBlankUrl } from "../../navigationPolicy.ts";
import { isBrowserTabLimitError } from "../../panel/BrowserTabRegistry.ts";
import type { EmbeddedTool, TabTool, Workplace } from "./EmbeddedTool.ts";

const USER_IS_WRITING =
  "用户在这个页面中输入了内容，离开会使其丢失。请在新标签中继续（open 会自动打开新标签），或先询问用户。";

const withoutFocus = { focus: false };

/** Tools for tabs. They call the browser panel's operations, so that the user sees there what the agent does. */
export const tabTools: Record<string, TabTool> = {
  async open({ url }, place) {
    const { panel, conversationId, tab } = place;
    if (tab.hasBegun && !tab.state) return openTab(url, place, "原来的标签已被关闭，已在新标签中打开。");
    const { own } = tab;
    if (!own) return openTab(url, place);
    if (panel.hasUserEntries(own.id, conversationId)) {
      return openTab(url, place, "用户在原来的页面中输入了内容，因此保留该页面，已在新标签中打开。");
    }
    if (own.id !== tab.state?.id) tab.moveTo(own.id);
    const { tabId, view } = await tab.page();
    tab.claimFiles(view);
    try {
      await panel.navigate(tabId, url, conversationId, { ...withoutFocus, needsPage: true });
    } catch (error) {
      if (!tab.isSaving(view)) throw error;
    }
    return told(tab.state);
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
    const { tabs } = panel.getSessionSnapshot(conversationId);
    if (!tabs.some(({ id }) => id === closed)) return told(tab.state);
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
  const pages: View[] = [];
  const onPage = (view: View) => {
    pages.push(view);
    tab.claimFiles(view);
  };
  const create = () =>
    panel.createTab(url, conversationId, isForeground, true, { ...withoutFocus, id, behind, onPage });
  await create().catch(async (error) => {
    if (!isBrowserTabLimitError(error) || !(await closeOldTab(place))) throw error;
    await create();
  });
  if (pages.some((view) => tab.isSaving(view) && isBlankUrl(view.url))) {
    // The address was a file, and its download has begun: the new tab stays empty.
    await panel.closeAgentTab(id, before?.id, conversationId);
    return told(before);
  }
  tab.moveTo(id);
  const { state } = tab;
  if (state?.loadError) throw new Error(state.loadError.description);
  return { ...told(state), ...(note && { note }) };
}

/** Closes the oldest tab that the agent opened in an earlier turn. False when there is none. */
async function closeOldTab({ panel, conversationId }: Workplace): Promise<boolean> {
  const { tabs, activeTabId } = panel.getSessionSnapshot(conversationId);
  const [oldest] = tabs
    .filter(({ id, isAgents }) => isAgents && id !== activeTabId && !panel.isReserved(id))
    .filter(({ id }) => !panel.hasUserEntries(id, conversationId))
    .sort((a, b) => a.lastAccessTime - b.lastAccessTime);
  if (oldest) await panel.closeTab(oldest.id, conversationId, withoutFocus);
  return oldest !== undefined;
}

function told(tab: BrowserTabState | undefined) {
  return tab && { tab: tab.id, title: tab.title, url: tab.url };
}
