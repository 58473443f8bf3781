import type { Page } from "playwright-core";

/**
 * Until the page goes, its timers of this length never end: for what only a slow machine would meet, or only after a pause
 * that no test should wait for.
 */
export function holdTimers(page: Page, milliseconds: number): Promise<void> {
  return page.evaluate((length) => {
    const wait = setTimeout;
    const held = (run: () => void, ms?: number) => wait(run, ms === length ? 2 ** 30 : ms);
    Object.assign(globalThis, { setTimeout: held });
  }, milliseconds);
}
