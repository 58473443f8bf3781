import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "../../desktop/browser/findBrowser.ts";
import type { Views } from "../../desktop/views/View.ts";
import type { ViewProcessOptions } from "../../desktop/views/ViewProcess.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import type { HostDomain } from "../api/HostDomain.ts";

interface WebViewsContext {
  dataDirectory: string;
  ownsData: boolean;
  apiPort: number;
  debugPort: number | undefined;
  pagesFolder: string;
  window: AppWindow | undefined;
  redirectedHosts: ViewProcessOptions["redirectedHosts"];
}

export interface WebViews extends HostDomain {
  /** The browser in which web pages run. Its code is loaded at the first call; it starts with the first page. */
  views(): Promise<Views>;
  /**
   * Ports of this computer through which the program can be controlled. Whoever requests addresses that others have
   * chosen must refuse these ports.
   */
  closedPorts: number[];
}

/** Runs pages from the web: those in browser tabs, and those in the background. */
export function createWebViews(context: WebViewsContext): WebViews {
  const { dataDirectory, pagesFolder, window } = context;
  const closedPorts = [context.apiPort];
  let browser: Promise<Views> | undefined;
  let folder = "";

  async function createBrowser(): Promise<Views> {
    const { ViewBrowser } = await import("../../desktop/views/ViewBrowser.ts");
    const program = findBrowser();
    // Happens only in a host without a window, since the window needs such a browser as well.
    if (!program) throw new Error("No browser of the Chromium family is installed");
    // Only one browser can use a profile at a time, and the lasting one belongs to the desktop program. Other processes
    // take a temporary one.
    folder = context.ownsData ? join(dataDirectory, "views") : await mkdtemp(join(tmpdir(), "tavo-views-"));
    const script = (name: string) => readFileSync(join(pagesFolder, name), "utf8");
    return new ViewBrowser({
      program,
      profile: join(folder, "profile"),
      downloadsFolder: join(folder, "downloads"),
      closedPorts,
      debugPort: context.debugPort,
      redirectedHosts: context.redirectedHosts,
      scripts: () => ({ helper: script("viewPage.js"), wrappers: script("viewWrappers.js") }),
      userAgent: window && (() => window.evaluate<string>("navigator.userAgent")),
    });
  }

  function views(): Promise<Views> {
    browser ??= createBrowser();
    return browser;
  }

  window?.handle("web:render-page", async (url: string, timeoutMs?: number) => {
    const { renderPage } = await import("../../desktop/views/renderPage.ts");
    return renderPage(await views(), url, timeoutMs);
  });

  async function stop(): Promise<void> {
    await (await browser?.catch(() => undefined))?.close();
    if (!context.ownsData && folder) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }

  return { views, closedPorts, stop };
}
