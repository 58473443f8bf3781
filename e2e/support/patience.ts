import type { Browser, BrowserContextOptions, Page } from "playwright-core";

/**
 * A test waits this long for a state before it fails, in a window and elsewhere: a slow laptop that is busy with other
 * things gets there, too. How fast the program is, the benchmarks tell.
 */
export const PATIENCE_MS = 120_000;

/** A page of a browser that the test has started itself. */
export async function openPage(browser: Browser, options?: BrowserContextOptions): Promise<Page> {
  const context = await browser.newContext(options);
  context.setDefaultTimeout(PATIENCE_MS);
  return context.newPage();
}
