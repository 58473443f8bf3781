import type { BrowserPanelSnapshot } from "../../../../shared/browserPanel.ts";
import { DEFAULT_NEW_TAB_URL } from "../../../../shared/browserPanel.ts";
import type { EmbeddedTool } from "./EmbeddedTool.ts";

const withoutFocus = { focus: false };

/** Navigation and tabs. They go through the panel, so that it shows what the agent does. */
export const tabTools: Record<string, EmbeddedTool> = {
  open: async ({ url }, _page, { panel, conversationId, tabId }) =>
    told(await panel.navigate(tabId, url, conversationId, withoutFocus)),

  async back(_input, { view }, { panel, conversationId, tabId }) {
    if (!view.canGoBack) throw new Error("没有可以返回的页面");
    await panel.goBack(tabId, conversationId);
    return { success: true };
  },

  async forward(_input, { view }, { panel, conversationId, tabId }) {
    if (!view.canGoForward) throw new Error("没有可以前进的页面");
    await panel.goForward(tabId, conversationId);
    return { success: true };
  },

  async reload(_input, _page, { panel, conversationId, tabId }) {
    await panel.reload(tabId, conversationId, withoutFocus);
    return { success: true };
  },

  async tab_new({ url = DEFAULT_NEW_TAB_URL }, _page, { panel, conversationId, tab }) {
    const isForeground = panel.isForegroundSession(conversationId);
    const snapshot = await panel.createTab(url, conversationId, isForeground, true, withoutFocus);
    tab.moveTo(snapshot.activeTabId);
    return told(snapshot);
  },

  async tab_list(_input, _page, { panel, conversationId, tabId }) {
    const { tabs } = panel.getSessionSnapshot(conversationId);
    return { tabs: tabs.map(({ id, title, url }) => ({ tab: id, title, url, active: id === tabId })) };
  },

  async tab_switch({ tab: wanted = "" }, _page, { panel, conversationId, tab }) {
    const snapshot = await panel.activateTab(wanted, conversationId, true, withoutFocus);
    tab.moveTo(wanted);
    return told(snapshot);
  },

  async tab_close({ tab: wanted }, _page, { panel, conversationId, tab, tabId }) {
    const closed = wanted ?? tabId;
    const snapshot = await panel.closeTab(closed, conversationId, withoutFocus);
    if (closed === tabId) tab.moveTo(snapshot.activeTabId);
    return told(snapshot);
  },
};

/** Icons can be whole pictures written as text. */
function told(snapshot: BrowserPanelSnapshot): BrowserPanelSnapshot {
  return { ...snapshot, tabs: snapshot.tabs.map(({ faviconUrl, ...tab }) => tab) };
}
