import { homedir } from "node:os";
import { join } from "node:path";
import { showFileDialog } from "../../desktop/system/fileDialogs.ts";
import { userFolder } from "../../desktop/system/userFolders.ts";
import type { Views } from "../../desktop/views/View.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { checkReachable } from "../storage/checkReachable.ts";
import { createBrowserPanelController } from "./panel/BrowserPanelController.ts";
import { BrowserDownloadManager } from "./sites/BrowserDownloadManager.ts";
import { SitePermissionManager } from "./sites/SitePermissionManager.ts";
import { BrowserChatOverlayService } from "./windows/BrowserChatOverlayService.ts";
import { PanelMenus } from "./windows/PanelMenus.ts";
import { StandaloneBrowserWindowService } from "./windows/StandaloneBrowserWindowService.ts";

export type BrowserServices = Awaited<ReturnType<typeof startBrowserServices>>;

/**
 * Starts the browser panel and what belongs to it. Resolves when the saved workbenches are read; the browser itself
 * starts only when a tab needs its page.
 */
export async function startBrowserServices(window: AppWindow, dataDirectory: string, views: Views) {
  // All web pages share one browser profile, so `downloads` and `permissions` also serve the standalone browser window.
  const downloads = new BrowserDownloadManager({
    async downloadsFolder() {
      const folder = await userFolder("downloads");
      // In offices the downloads folder is often on a network drive. If that is gone, files go to the home folder.
      return checkReachable(folder).then(
        () => folder,
        () => homedir(),
      );
    },
    choosePath: async (defaultPath) =>
      (await showFileDialog(true, { title: "保存下载文件", defaultPath }))?.[0],
  });
  const permissions = new SitePermissionManager();
  const panel = createBrowserPanelController({ window, dataDirectory, views, downloads });
  const menus = new PanelMenus(window, panel);
  const overlay = new BrowserChatOverlayService(window);
  const standalone = new StandaloneBrowserWindowService(window, (ownWindow) => {
    const ownDirectory = join(dataDirectory, "standalone-browser");
    return createBrowserPanelController({ window: ownWindow, dataDirectory: ownDirectory, views, downloads });
  });
  const stops = [
    views.handleDownloads((download) => downloads.receive(download)),
    views.handlePermissions((request) => permissions.decide(request)),
    panel.onSnapshot((snapshot) => window.send("browser-panel:state-changed", snapshot)),
    menus.newAuxChatRequested.on((conversationId) =>
      window.send("browser-panel:new-aux-chat", conversationId),
    ),
    menus.actionFailed.on(({ message }) => window.send("browser-panel:failed", { message })),
    panel.popupRefused.on(({ message }) => window.send("browser-panel:failed", { message })),
    downloads.failed.on((download) => window.send("browser-panel:failed", { download })),
  ];
  await panel.initialize();

  async function holdsUnfinishedWork(): Promise<boolean> {
    return downloads.isSavingForUser || (await panel.holdsUserEntries()) || standalone.holdsUserEntries();
  }

  async function dispose(): Promise<void> {
    for (const stop of stops) stop();
    menus.dispose();
    overlay.dispose();
    downloads.dispose();
    await Promise.all([panel.dispose(), standalone.dispose()]);
  }
  return { panel, menus, overlay, standalone, holdsUnfinishedWork, dispose };
}
