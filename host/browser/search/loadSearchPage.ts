import { setTimeout as delay } from "node:timers/promises";
import { LoadError } from "../../../desktop/views/LoadError.ts";
import type { View } from "../../../desktop/views/View.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import { isBingHost } from "./searchAddresses.ts";

const SEARCH_PAGE_TIMEOUT_MS = 15_000;
/** Time for the page's scripts to draw the results after it has loaded. */
const SEARCH_RENDER_SETTLE_MS = 450;
const RDR_POLL_MS = 100;
const RDR_POLL_LIMIT_MS = 2000;

/**
 * Resolves when the search page can be read. Bing sometimes redirects a search to its home page, first to an address
 * with `rdr`. A second try mostly works.
 */
export async function loadSearchPage(view: View, url: string, signal: AbortSignal): Promise<void> {
  const load = async () => {
    await loadOnce(view, url, signal);
    await delay(SEARCH_RENDER_SETTLE_MS, undefined, { signal });
  };
  await load();
  const redirected = await waitForRdrOrStable(view, signal);
  if (!redirected && isExpectedBingSearchPage(view.url, url)) return;
  await load();
  if (!isExpectedBingSearchPage(view.url, url))
    throw new Error("Bing 未进入指定搜索结果页，已停止读取首页内容");
}

async function loadOnce(view: View, url: string, signal: AbortSignal): Promise<void> {
  try {
    await unlessAborted(signal, view.load(url, SEARCH_PAGE_TIMEOUT_MS));
  } catch (error) {
    view.stop();
    const isLate = error instanceof LoadError && error.code === "ERR_TIMED_OUT";
    throw isLate ? new Error("搜索页面加载超时") : error;
  }
}

/** Whether Bing is redirecting to its home page: waits until `rdr` is in the address, or the address stays the same. */
async function waitForRdrOrStable(view: View, signal: AbortSignal): Promise<boolean> {
  const deadline = performance.now() + RDR_POLL_LIMIT_MS;
  let previous: string | undefined;
  while (performance.now() < deadline && !hasRdr(view.url)) {
    if (view.url === previous) return false;
    previous = view.url;
    await delay(RDR_POLL_MS, undefined, { signal });
  }
  return hasRdr(view.url);
}

function hasRdr(address: string): boolean {
  return /[?&]rdr=/i.test(address);
}

/** Whether Bing shows the requested results, not its home page. Always true for other engines. */
function isExpectedBingSearchPage(present: string, requested: string): boolean {
  const wanted = URL.parse(requested);
  if (!wanted || !isBingHost(wanted.hostname) || !isBingSearchPath(wanted.pathname)) return true;
  const url = URL.parse(present);
  return (
    url !== null &&
    isBingHost(url.hostname) &&
    normalizedPath(url.pathname) === normalizedPath(wanted.pathname) &&
    url.searchParams.get("q") === wanted.searchParams.get("q") &&
    !hasRdr(present)
  );
}

function isBingSearchPath(pathname: string): boolean {
  return ["/search", "/news/search"].includes(normalizedPath(pathname));
}

function normalizedPath(pathname: string): string {
  return pathname.replace(/\/+$/, "") || "/";
}
