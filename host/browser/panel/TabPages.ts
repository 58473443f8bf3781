import { LoadError } from "../../../desktop/views/LoadError.ts";
import type { View, Views, WindowRequest } from "../../../desktop/views/View.ts";
import type { BrowserTabState } from "../../../shared/browserPanel.ts";
import {
  LOAD_FAILED_TITLE,
  localizeLoadError,
  NEW_TAB_TITLE,
  PAGE_STOPPED,
} from "../../../shared/browserTabTexts.ts";
import { Signal } from "../../../shared/Signal.ts";
import { isAllowedBrowserUrl } from "../navigationPolicy.ts";
import { livePage, type ManagedTab, updateTab } from "./BrowserTabRegistry.ts";
import type { BrowserWorkspace } from "./BrowserWorkspace.ts";
import type { LiveTabLimit } from "./LiveTabLimit.ts";
import type { PanelScreen } from "./PanelScreen.ts";
import type { Workbenches } from "./Workbenches.ts";

const MOST_DIALOGS = 10;
/** Errors that https gives on a site that knows only http. */
const NOT_ENCRYPTED = /^ERR_(SSL|CERT|CONNECTION|EMPTY_RESPONSE|TIMED_OUT)/;

type Failure = NonNullable<BrowserTabState["loadError"]>;

/** Makes the pages of tabs, loads addresses in them, and keeps each tab's record in step with its page. */
export class TabPages {
  /** A page wants to open an address in a new tab. */
  readonly popupRequested = new Signal<WindowRequest & { opener: BrowserTabState }>();
  readonly #views: Pick<Views, "createView">;
  readonly #workbenches: Workbenches;
  readonly #screen: PanelScreen;
  readonly #limit: LiveTabLimit;
  /**
   * The latest load of each page, until it ends. A new page says at first that it isn't loading, so `isLoading` alone
   * would be wrong.
   */
  readonly #loads = new WeakMap<View, Promise<unknown>>();

  constructor(
    views: Pick<Views, "createView">,
    workbenches: Workbenches,
    screen: PanelScreen,
    limit: LiveTabLimit,
  ) {
    this.#views = views;
    this.#workbenches = workbenches;
    this.#screen = screen;
    this.#limit = limit;
  }

  /**
   * Gives the tab its page if it has none; throws when there are too many pages already. `loaded` resolves when a new
   * page's first load has ended, even if that failed.
   */
  ensureTabView(tab: ManagedTab): { view: View; loaded: Promise<unknown> } {
    const known = livePage(tab);
    if (known) return { view: known, loaded: Promise.resolve() };
    const view = this.#createView(tab);
    return { view, loaded: this.load(tab, tab.state.url) };
  }

  /**
   * Makes the selected browser tab the active one, and loads its page if the panel is open. If there are too many pages
   * already, the tab shows that as its error: switching a conversation or closing a tab must not fail for it.
   */
  ensureActiveBrowserView(workspace: BrowserWorkspace): void {
    const tab = workspace.selectedBrowserTab;
    if (!tab || !this.#workbenches.isActive(workspace)) return;
    workspace.registry.setActive(tab.state.id);
    try {
      if (workspace.visible) this.ensureTabView(tab);
    } catch (error) {
      updateTab(tab, { loadError: { code: -1, description: (error as Error).message, url: tab.state.url } });
    }
  }

  /**
   * Loads the address. Throws only when there are too many pages already; an error of the load itself is returned, and
   * also shown in the tab.
   */
  load(tab: ManagedTab, url: string): Promise<Error | undefined> {
    const view = livePage(tab) ?? this.#createView(tab);
    const { isSchemeOpen } = tab;
    tab.isSchemeOpen = false;
    beginLoad(tab);
    moveTo(tab, url);
    const settle = (error?: Error): Error | undefined | Promise<Error | undefined> => {
      if (this.#loads.get(view) !== loaded || view.isClosed) return error;
      if (
        isSchemeOpen &&
        url.startsWith("https:") &&
        error instanceof LoadError &&
        NOT_ENCRYPTED.test(error.code)
      )
        return this.load(tab, url.replace("https", "http"));
      this.#loads.delete(view);
      const name = error instanceof LoadError ? error.code : undefined;
      // Most errors also arrive through `loadFailed`, and the tab shows them by now. This is for the others.
      if (error && name !== "ERR_ABORTED" && !tab.state.loadError && tab.state.url === url) {
        const description = name ? localizeLoadError(name) : error.message;
        this.#fail(tab, LOAD_FAILED_TITLE, { code: -1, description, url });
      } else this.#refreshTab(tab, view);
      return error;
    };
    const loaded: Promise<Error | undefined> = view.load(url).then(() => settle(), settle);
    this.#loads.set(view, loaded);
    return loaded;
  }

  /** Resolves when the load has begun, not when it has ended. */
  async reload(tab: ManagedTab): Promise<void> {
    const view = livePage(tab);
    if (!view || tab.state.loadError) return void this.load(tab, tab.state.url);
    beginLoad(tab);
    await view.reload();
  }

  close(tab: ManagedTab): void {
    if (this.#screen.shows(tab)) this.#screen.detachAttachedView();
    tab.view?.close();
  }

  #createView(tab: ManagedTab): View {
    this.#limit.enforceLiveTabLimit();
    const view = this.#views.createView();
    view.unattended = this.#limit.isHeld(tab);
    tab.view = view;
    updateTab(tab, { discarded: false, discardedAt: undefined });

    // These listeners need no end of their own: a closed view sends nothing more.
    view.loadStarted.on(() => beginLoad(tab));
    view.changed.on(() => this.#refreshTab(tab, view));
    view.iconChanged.on((faviconUrl) => {
      updateTab(tab, { faviconUrl });
      this.#workbenches.emitSnapshot(tab.state.conversationId);
    });
    view.loadFailed.on(({ code, name, url }) => {
      this.#fail(tab, LOAD_FAILED_TITLE, {
        code,
        description: localizeLoadError(name),
        url: url || tab.state.url,
      });
    });
    view.crashed.on((reason) => {
      const failure = { code: -1, description: `${PAGE_STOPPED}：${reason}`, url: tab.state.url };
      this.#fail(tab, `${PAGE_STOPPED} (${reason})`, failure);
    });
    view.windowRequested.on((request) => {
      if (isAllowedBrowserUrl(request.url)) this.popupRequested.emit({ ...request, opener: tab.state });
    });
    view.dialogAnswered.on((dialog) => {
      tab.answeredDialogs = [...(tab.answeredDialogs ?? []), dialog].slice(-MOST_DIALOGS);
    });
    return view;
  }

  #refreshTab(tab: ManagedTab, view: View): void {
    const { url, title, canGoBack, canGoForward } = view;
    const isLoading = view.isLoading || this.#loads.has(view);
    updateTab(tab, { canGoBack, canGoForward, lastAccessTime: Date.now() });
    // After a failed load the tab shows the error, which the page's own address and title must not replace.
    if (!tab.state.loadError) {
      moveTo(tab, url);
      // A tab that is loaded again keeps its saved title until the page has sent one.
      updateTab(tab, { isLoading, title: title || (isLoading ? tab.state.title : NEW_TAB_TITLE) });
    }
    this.#publish(tab);
  }

  #fail(tab: ManagedTab, title: string, loadError: Failure): void {
    moveTo(tab, loadError.url);
    updateTab(tab, { title, loadError, isLoading: false });
    this.#publish(tab);
  }

  #publish(tab: ManagedTab): void {
    const workspace = this.#workbenches.get(tab.state.conversationId);
    if (!workspace) return;
    // After a failed load, the panel's error screen takes the place of the page. The next load brings the page back.
    if (tab === workspace.selectedBrowserTab) this.#screen.attachActiveView(workspace, false);
    this.#workbenches.commit(workspace);
  }
}

function beginLoad(tab: ManagedTab): void {
  if (tab.state.loadError) updateTab(tab, { loadError: undefined, title: NEW_TAB_TITLE });
  updateTab(tab, { isLoading: true, lastAccessTime: Date.now() });
}

function moveTo(tab: ManagedTab, url: string): void {
  if (!isAllowedBrowserUrl(url)) return;
  // Another site: drop the old title and icon at once, since the new page may never send its own.
  if (URL.parse(url)?.origin !== URL.parse(tab.state.url)?.origin) {
    updateTab(tab, { title: NEW_TAB_TITLE, faviconUrl: undefined });
  }
  updateTab(tab, { url });
}
