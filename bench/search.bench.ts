// Measures a web search on two engines, beside loading one plain page in a hidden view and waiting as long for its
// results.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { findBrowser } from "../desktop/browser/findBrowser.ts";
import { ViewBrowser } from "../desktop/views/ViewBrowser.ts";
import { SearchEngines } from "../e2e/browser/support/SearchEngines.ts";
import { BrowserWebSearchService } from "../host/browser/search/BrowserWebSearchService.ts";
import { vendorFetch, vendorHosts } from "../host/network/vendorFetch.ts";
import { compare } from "./support/compare.ts";

/**
 * How long the search waits on each engine's page: 450 ms until the results are drawn, and 100 ms to see whether the
 * page leads on to another one.
 */
const PAUSES_MS = 450 + 100;

const script = (name: string) => readFileSync(join(process.env.TAVO_TEST_PAGES as string, name), "utf8");
const folder = mkdtempSync(join(tmpdir(), "tavo-bench-"));
const engines = await SearchEngines.start();
engines.results = Array.from({ length: 10 }, (_, index) => ({
  title: `Bearing importer ${index}`,
  url: `https://importer${index}.example/`,
  snippet: "Imports and distributes bearings of all sizes. ".repeat(5),
}));
const hosts = vendorHosts(engines.vendorHosts);
const views = new ViewBrowser({
  program: findBrowser() ?? "",
  profile: join(folder, "profile"),
  downloadsFolder: join(folder, "downloads"),
  closedPorts: [],
  redirectedHosts: { names: [...hosts.keys()], fetch: vendorFetch(hosts) },
  scripts: () => ({ helper: script("viewPage.js"), wrappers: script("viewWrappers.js") }),
});
const service = new BrowserWebSearchService(async () => views, script("searchPage.js"));
await views.start();

let searches = 0;
async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

await compare({
  name: "ms for a search on two engines",
  product: () =>
    timed(async () => {
      const { providers } = await service.search({ query: `bearing ${searches++}`, scene: "global" });
      if (providers.length !== 2) throw new Error("An engine has failed");
    }),
  baseline: () =>
    timed(async () => {
      const view = views.createView();
      await view.load(
        `https://www.bing.com/search?q=bearing+${searches++}&ensearch=1&setlang=en-us&mkt=en-US`,
      );
      await delay(PAUSES_MS);
      view.close();
    }),
  atMost: 1.25,
  rounds: 15,
});

await views.close();
await engines.stop();
rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
