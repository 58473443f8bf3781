/*
 * Presents the digital human in a window that has neither speech nor a model, and checks what is
 * left: configuration, full screen, typed input and tidying up. The tests share one host and have
 * to run in order. The first one configures the products, without which the later ones could not
 * enter full screen, and restarts the host on the same home to have it read files from disk. The
 * last one quits the host and searches everything that was logged on the way.
 */
import { cpSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { accessibilityFaults } from "../support/accessibility.ts";
import { TestHost } from "../support/TestHost.ts";
import { openMicrophones, watchMicrophones } from "../voice/openMicrophones.ts";
import { PRODUCTS, Showroom } from "./Showroom.ts";

/**
 * Odd enough to be found again: the last test looks for it in the logs.
 */
const SHARE_CODE = "share-code-7319";

describe("the digital human without any service", () => {
  let host: TestHost;
  let page: Page;
  let showroom: Showroom;
  /** A copy, so that a test can take a file away. */
  const pages = mkdtempSync(join(tmpdir(), "tavo-avatar-pages-"));

  // With a home it continues on the data of an earlier host. It replaces all three variables, so
  // nobody may keep a page or showroom from before a restart.
  const start = async (home?: string) => {
    host = await TestHost.start({ window: "headless", home, args: [`--pages=${pages}`] });
    page = await host.page();
    showroom = new Showroom(page);
  };
  beforeAll(async () => {
    cpSync(process.env.TAVO_TEST_PAGES as string, pages, { recursive: true });
    await start();
  });
  afterAll(async () => {
    await host?.dispose();
    // Removed after the host has gone, which serves its pages from here; the retries are for files
    // that the system still holds.
    rmSync(pages, { recursive: true, force: true, maxRetries: 5 });
  });

  test("keeps a product's configuration, and reads the files that others have written", async () => {
    await showroom.press("Digital human");
    await page.getByRole("button", { name: PRODUCTS.velmo }).waitFor();
    expect(await accessibilityFaults(page)).toEqual([]);
    await showroom.choose("warroomPortrait");
    // There is no configuration yet, and the share code alone, tried next, is refused as well.
    expect(await page.getByRole("button", { name: "Enter full screen" }).isDisabled()).toBe(true);
    await showroom.openConfiguration();
    await page.getByLabel("Share Code").fill(SHARE_CODE);
    await showroom.press("Save Settings");
    await page.getByText("Fill in the Share Code and the Display Instance ID").waitFor();
    expect(await accessibilityFaults(page)).toEqual([]);
    // The spaces at both ends are dropped: after the restart "hall 3" is expected.
    await page.getByLabel("Display Instance ID").fill(" hall 3 ");
    await showroom.press("Save Settings");
    await page.getByText("(Configured)").waitFor();

    const file = (name: string, text: string) => writeFileSync(join(host.dataDirectory, name), text);
    const connection = JSON.stringify({ shareCode: SHARE_CODE, displayInstanceId: "old" }, null, 2);
    file("marlun.txt", connection);
    // A byte order mark, a comment line and Windows line ends, as an editor may leave them, must
    // not keep the file from being read.
    file("warroom.txt", `\uFEFF# For the fair in Canton\r\n\r\n${connection.replaceAll("\n", "\r\n")}`);
    // Here the comment follows a value, which makes the file unreadable: its product comes up with
    // an empty field.
    file("knowledgeBase.txt", `{ "shareCode": "${SHARE_CODE}" # not here\n}`);
    const { home } = host;
    await host.quit();
    await start(home);
    // "old" comes from the files written above, velmo's from marlun.txt; "hall 3" was saved in the
    // window and has survived the restart.
    const instances = { velmo: "old", warroom: "old", warroomPortrait: "hall 3", knowledgeBase: "" };
    for (const [product, instance] of Object.entries(instances)) {
      await showroom.choose(product as keyof typeof PRODUCTS);
      await showroom.openConfiguration();
      // Polled, because the field may be filled in after the form has appeared.
      await expect.poll(() => page.getByLabel("Display Instance ID").inputValue()).toBe(instance);
      await showroom.press("Back");
    }
    // The loop ends at knowledgeBase, the product with the broken file. It gets a valid
    // configuration here, as the tests below enter full screen with it.
    await showroom.configure(SHARE_CODE, "hall 4");
  });

  test("says why there is no figure, and has one as soon as it can", async () => {
    const script = join(pages, "avatar", "render.js");
    renameSync(script, `${script}.away`);
    await showroom.press("Enter full screen");
    await showroom.screen.getByText("The digital human could not be loaded").waitFor();
    await showroom.leave();
    // Put back while the same page stays open: the failed attempt must not be remembered, and the
    // next visit has to load the script.
    renameSync(`${script}.away`, script);
    await showroom.enter();
    expect(await accessibilityFaults(page, "[data-presentation]")).toEqual([]);
    await showroom.leave();
  });

  test.each(Object.keys(PRODUCTS) as (keyof typeof PRODUCTS)[])(
    "%s: the figure stands on the screen until Escape",
    async (product) => {
      await showroom.choose(product);
      await showroom.enter();
      expect(await page.evaluate(() => document.fullscreenElement !== null)).toBe(true);
      await showroom.leave();
      // Polled, since the browser leaves full screen a little after the key. An element could not
      // be handed over from the page, but null can.
      await expect.poll(() => page.evaluate(() => document.fullscreenElement)).toBeNull();
    },
  );

  test("is typed to where it has no ears, and says in writing what it has no voice for", async () => {
    await showroom.choose("velmo");
    await showroom.enter();
    await page.getByPlaceholder("No speech: type here").fill("Find ten lamp importers");
    await page.getByPlaceholder("No speech: type here").press("Enter");
    await showroom.screen.locator(".multi-bubble", { hasText: "I can't help with that" }).waitFor();
    const trouble = showroom.screen.getByRole("alert");
    // Whoever stands before the screen is not told that a model is missing.
    expect(await trouble.innerText()).not.toMatch(/model/);
    // What was asked for need not be said again.
    await trouble.getByRole("button", { name: "Try again" }).click();
    await showroom.screen.getByRole("article").getByText("Find ten lamp importers").waitFor();
    await trouble.waitFor();
    await showroom.leave();
    // The user reads why.
    await page.getByRole("alert").getByText(/model/).waitFor();
  });

  test("leaves nothing behind, however often and early the user leaves", async () => {
    // Both watchers see only what is opened after they are installed, so they come before the
    // visits.
    await watchMicrophones(page);
    await page.evaluate(countIntervals);
    const left = () =>
      page.evaluate(() => ({
        styles: document.querySelectorAll("style[data-marlun-render]").length,
        layers: document.querySelectorAll(".designer-view").length,
        intervals: (globalThis as unknown as { openIntervals: Set<unknown> }).openIntervals.size,
      }));
    const before = await left();
    for (let visit = 0; visit < 20; visit++) {
      await showroom.press("Enter full screen");
      // Every other time while it still connects.
      if (visit % 2) await showroom.figure.waitFor();
      await showroom.leave();
    }
    // Tidying up may go on for a moment after the last visit, hence the poll.
    await expect.poll(left).toEqual(before);
    // Equal to before is not enough if something was there already, so the start itself has to be
    // empty.
    expect(before.styles + before.layers).toBe(0);
    expect(await openMicrophones(page)).toBe(0);
  });

  test("no log holds a share code", async () => {
    // Quits first, so that the logs are complete when they are read.
    await host.quit();
    const logs = join(host.dataDirectory, "logs");
    const texts = readdirSync(logs, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => readFileSync(join(entry.parentPath, entry.name), "utf8"));
    // What was wrong with a file is there.
    expect(texts.join()).toContain("knowledgeBase.txt");
    // The unreadable file contains the code, so a message that quoted its text would be caught
    // here.
    expect(texts.join() + host.output).not.toContain(SHARE_CODE);
  });
});

/** Runs in the page. */
function countIntervals(): void {
  const openIntervals = new Set<unknown>();
  const { setInterval: begin, clearInterval: end } = window;
  // The page's own function still does the work; the wrapper only notes the timer that it returns.
  window.setInterval = ((...arguments_: Parameters<typeof setInterval>) => {
    const timer = begin(...arguments_);
    openIntervals.add(timer);
    return timer;
  }) as typeof setInterval;
  window.clearInterval = (timer) => {
    // Clearing a timer that is not in the set, or for a second time, changes nothing.
    openIntervals.delete(timer);
    end(timer);
  };
  Object.assign(globalThis, { openIntervals });
}
