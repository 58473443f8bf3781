import type { Views } from "../../../desktop/views/View.ts";
import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import type { BrowserPanelSnapshot } from "../../../shared/browserPanel.ts";
import { Signal } from "../../../shared/Signal.ts";
import { log } from "../../log.ts";
import type { BrowserDownloadManager } from "../sites/BrowserDownloadManager.ts";
import { agentOperations } from "./agentOperations.ts";
import { isBrowserTabLimitError } from "./BrowserTabRegistry.ts";
import { LiveTabLimit } from "./LiveTabLimit.ts";
import { PanelScreen } from "./PanelScreen.ts";
import { railOperations } from "./railOperations.ts";
import { sessionOperations } from "./sessionOperations.ts";
import { TabPages } from "./TabPages.ts";
import { tabOperations } from "./tabOperations.ts";
import { Workbenches } from "./Workbenches.ts";

export interface PanelOptions {
  window: AppWindow;
  /** The folder in which `browser/panel-state.json` lies. */
  dataDirectory: string;
  views: Pick<Views, "createView" | "stageIn">;
  downloads: BrowserDownloadManager;
}

export type BrowserPanelController = ReturnType<typeof createBrowserPanelController>;

/**
 * The workbenches that one window shows, and all operations on them. An operation without a `conversationId` means the
 * active conversation. Most operations return a snapshot of the workbench that they changed.
 */
export function createBrowserPanelController({ window, dataDirectory, views, downloads }: PanelOptions) {
  const workbenches = new Workbenches(dataDirectory);
  const screen = new PanelScreen(workbenches, views.stageIn(window));
  const limit = new LiveTabLimit(workbenches, screen);
  const pages = new TabPages(views, workbenches, screen, limit);
  const parts = { workbenches, screen, limit, pages };
  const tabs = tabOperations(parts, window);

  /** The user clicked a link that opens a new tab, and the tab could not be opened. */
  const popupRefused = new Signal<Error>();
  pages.popupRequested.on(({ url, byHand, opener: { id: openerId, conversationId } }) => {
    // A new tab opens in the background if the page that wants it is not on screen, or if the user has not clicked.
    const workspace = workbenches.get(conversationId);
    const behind = !byHand || workspace?.selectedBrowserTab?.state.id !== openerId;
    const focus = !workspace?.agentStatus.busy;
    tabs.createTab(url, conversationId, true, true, { openerId, behind, focus }).catch((error) => {
      if (isBrowserTabLimitError(error))
        log("browser-panel", `Popup blocked: tab limit reached (${error.maxTabs})`);
      else log("browser-panel", "Failed to open popup tab:", error);
      const opener = workspace?.registry.get(openerId);
      if (!opener || !byHand) return;
      opener.refusedPopup = error;
      if (screen.shows(opener)) popupRefused.emit(error);
    });
  });

  // When a link opens a new tab and turns out to be a download, the tab stays empty: close it.
  const stopTidying = downloads.started.on(async ({ viewId, emptyViewId }) => {
    const tabOf = (id?: number) => workbenches.allTabs().find(({ view }) => view && view.id === id)?.state;
    const [empty, opener] = [tabOf(emptyViewId), tabOf(viewId)];
    if (!empty) return;
    const isSelected = workbenches.get(empty.conversationId)?.selectedBrowserTab?.state === empty;
    if (isSelected && opener) await tabs.activateTab(opener.id, opener.conversationId);
    await tabs.closeTab(empty.id, empty.conversationId);
  });

  return {
    ...sessionOperations(parts),
    ...tabs,
    ...railOperations(parts, tabs),
    ...agentOperations(parts, tabs),
    waitForNextDownload: downloads.waitForNextDownload.bind(downloads),
    cancelNextDownload: downloads.cancelNextDownload.bind(downloads),
    claimDownloads: downloads.claimDownloads.bind(downloads),

    popupRefused,
    onSnapshot: (listener: (snapshot: BrowserPanelSnapshot) => void) =>
      workbenches.snapshotEmitted.on(listener),

    /** Closes all pages. Resolves when the workbenches are saved. */
    async dispose(): Promise<void> {
      stopTidying();
      limit.dispose();
      for (const tab of workbenches.allTabs()) pages.close(tab);
      await workbenches.close();
    },
  };
}
