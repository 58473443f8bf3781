import {
  type AuxWorkbenchTab,
  type BrowserAgentStatus,
  type BrowserTabState,
  DEFAULT_PANEL_WIDTH,
  type FileWorkbenchTab,
  MAX_PANEL_WIDTH,
  MIN_PANEL_WIDTH,
  type WorkbenchTab,
} from "../../../shared/browserPanel.ts";
import { NEW_TAB_TITLE } from "../../../shared/browserTabTexts.ts";
import { normalizeBrowserUrl } from "../navigationPolicy.ts";
import { BrowserTabRegistry, type ManagedTab, updateTab } from "./BrowserTabRegistry.ts";
import {
  browserWorkbenchId,
  parseAuxWorkbenchId,
  parseBrowserWorkbenchId,
  parseFileWorkbenchId,
} from "./workbenchIds.ts";

export function sanitizeWidth(width: unknown, fallback = DEFAULT_PANEL_WIDTH): number {
  if (typeof width !== "number" || !Number.isFinite(width)) return fallback;
  return Math.min(MAX_PANEL_WIDTH, Math.max(MIN_PANEL_WIDTH, Math.round(width)));
}

/** One conversation's workbench: its browser tabs, files and side chats, their order, and which of them is selected. */
export class BrowserWorkspace {
  readonly registry = new BrowserTabRegistry();
  /** `files` and `auxChats` go by the tab's own id, not by its workbench id, which begins with the tab's kind. */
  readonly files = new Map<string, FileWorkbenchTab>();
  readonly auxChats = new Map<string, AuxWorkbenchTab>();
  /** The ids of all tabs, each beginning with the tab's kind, in the order in which the tabs are shown. */
  tabOrder: string[] = [];
  activeWorkbenchTabId: string | null = null;
  /** Whether the user selected the present browser tab himself, not the agent. */
  isUsersChoice = false;
  visible = false;
  width: number;
  agentStatus: BrowserAgentStatus = { busy: false };
  #conversationId: string;

  constructor(conversationId: string, width: number) {
    this.#conversationId = conversationId;
    this.width = width;
  }

  get conversationId(): string {
    return this.#conversationId;
  }

  moveTo(conversationId: string): void {
    this.#conversationId = conversationId;
    for (const tab of this.registry.list()) updateTab(tab, { conversationId });
    for (const tab of [...this.files.values(), ...this.auxChats.values()])
      tab.conversationId = conversationId;
  }

  /** The browser tab that is selected; undefined while a file or a side chat is. */
  get selectedBrowserTab(): ManagedTab | undefined {
    return this.registry.get(parseBrowserWorkbenchId(this.activeWorkbenchTabId) ?? "");
  }

  /** Selects a tab; a new one goes to the end of the row. A browser tab also becomes the active one of the browser. */
  select(workbenchId: string | null): void {
    if (workbenchId !== null && !this.tabOrder.includes(workbenchId)) this.tabOrder.push(workbenchId);
    this.activeWorkbenchTabId = workbenchId;
    const tab = this.selectedBrowserTab;
    if (tab) this.registry.setActive(tab.state.id);
  }

  /** Adds a browser tab and selects it. Its page is made later. */
  addBrowserTab(
    fields: Pick<BrowserTabState, "id" | "url" | "title" | "lastAccessTime" | "isAgents">,
  ): ManagedTab {
    const state: BrowserTabState = {
      ...fields,
      conversationId: this.#conversationId,
      title: fields.title || NEW_TAB_TITLE,
      url: normalizeBrowserUrl(fields.url),
      isLoading: false,
      canGoBack: false,
      canGoForward: false,
      discarded: true,
    };
    const tab = { state };
    this.registry.add(tab);
    this.select(browserWorkbenchId(state.id));
    return tab;
  }

  /** Removes a tab. If it was selected, `successor` chooses the next one from those that remain. */
  remove(
    workbenchId: string,
    successor: (order: string[], place: number) => string | null | undefined,
  ): void {
    const place = this.tabOrder.indexOf(workbenchId);
    if (place === -1) return;
    this.tabOrder.splice(place, 1);
    this.registry.remove(parseBrowserWorkbenchId(workbenchId) ?? "");
    this.files.delete(parseFileWorkbenchId(workbenchId) ?? "");
    this.auxChats.delete(parseAuxWorkbenchId(workbenchId) ?? "");
    if (this.activeWorkbenchTabId === workbenchId) this.select(successor(this.tabOrder, place) ?? null);
  }

  file(workbenchId: string): FileWorkbenchTab | undefined {
    return this.files.get(parseFileWorkbenchId(workbenchId) ?? "");
  }

  getWorkbenchTabs(): WorkbenchTab[] {
    return this.tabOrder.flatMap((id): WorkbenchTab[] => {
      const state = this.registry.get(parseBrowserWorkbenchId(id) ?? "")?.state;
      if (state) {
        const { conversationId, title } = state;
        return [{ id, conversationId, type: "browser", browserTabId: state.id, title }];
      }
      const record = this.file(id) ?? this.auxChats.get(parseAuxWorkbenchId(id) ?? "");
      return record ? [{ ...record, id }] : [];
    });
  }
}
