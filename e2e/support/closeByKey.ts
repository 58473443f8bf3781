import type { Page } from "playwright-core";

/**
 * Presses a key that takes away the frame which has the keyboard. Its receipt can go with the frame, and Playwright waits
 * for that without end: whoever calls this waits for what the key does.
 */
export function closeByKey(page: Page, key: string): void {
  page.keyboard.press(key).catch(() => {});
}
