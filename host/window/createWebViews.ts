import { readFileSync } from "node:fs";
import { join } from "node:path";
import { findBrowser } from "../../desktop/browser/findBrowser.ts";
import type { Views } from "../../desktop/views/View.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import type { HostDomain } from "../api/HostDomain.ts";

interface WebViewsContext {
  dataDirectory: string;
  isHeadless: boolean;
  apiPort: number;
  pagesFolder: string;
  window: AppWindow | undefined;
}

export interface WebViews extends HostDomain {
  /** Their code is read at the first call, and their browser starts with the first view. */
  views(): Promise<Views>;
}

/** The pages of the outside world: browser tabs, and pages that nobody sees. */
export function createWebViews(context: WebViewsContext): WebViews {
  const { dataDirectory, apiPort, pagesFolder, window } = context;
  let browser: Promise<Views> | undefined;

  async function createBrowser(): Promise<Views> {
    // Their profile is the desktop program's, and only one browser can have it open.
    if (context.isHeadless) throw new Error("Web pages cannot be opened in the headless mode");
    const { ViewBrowser } = await import("../../desktop/views/ViewBrowser.ts");
    const program = findBrowser();
    // Only a host without a window gets this far without one.
    if (!program) throw new Error("No browser of the Chromium family is installed");
    const script = (name: string) => readFileSync(join(pagesFolder, name), "utf8");
    return new ViewBrowser({
      program,
      profile: join(dataDirectory, "views", "profile"),
      downloadsFolder: join(dataDirectory, "views", "downloads"),
      closedPorts: [apiPort],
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

  return { views, stop: async () => (await browser?.catch(() => undefined))?.close() };
}
