import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Views } from "../../../desktop/views/View.ts";
import { once } from "../../../shared/once.ts";
import type { BackendToolProviderEntry } from "../../agent/tools/BackendToolSpec.ts";
import type { BrowserPanelController } from "../panel/BrowserPanelController.ts";
import type { SearchWeb } from "./createWebTools.ts";

export interface WebSearchContext {
  /** The folder of the built pages, in which the scripts for web pages lie, too. */
  pagesFolder: string;
  views: () => Promise<Views>;
  /** Ports of this computer through which the program can be controlled. The agent's requests must not reach them. */
  closedPorts: number[];
  fetch: typeof fetch;
}

/** The agent's tools for searching and reading the web. Their code is loaded when it is first needed. */
export function createWebSearch(
  context: WebSearchContext,
  getBrowserPanelController: () => Promise<BrowserPanelController | undefined>,
): { searchWeb: SearchWeb; toolProvider: BackendToolProviderEntry } {
  const service = once(async () => {
    const [{ BrowserWebSearchService }, pageScript] = await Promise.all([
      import("./BrowserWebSearchService.ts"),
      readFile(join(context.pagesFolder, "searchPage.js"), "utf8"),
    ]);
    return new BrowserWebSearchService(context.views, pageScript);
  });
  const searchWeb: SearchWeb = async (request, conversationId, signal) => {
    const [search, controller] = await Promise.all([service(), getBrowserPanelController()]);
    const shownIn = conversationId ?? controller?.getSnapshot().conversationId;
    return search.search(
      request,
      controller && shownIn ? { controller, conversationId: shownIn } : undefined,
      signal,
    );
  };
  return {
    searchWeb,
    toolProvider: {
      group: "web",
      provider: async (run) =>
        (await import("./createWebTools.ts")).createWebTools(run, { ...context, searchWeb }),
    },
  };
}
