import { afterEach, expect, test } from "vitest";
import { windowInfo } from "../shared/api/window.ts";
import { TestHost, until } from "./support/TestHost.ts";

let host: TestHost;
afterEach(() => host?.dispose());

test("closing the window hides it, and quitting ends the program after the page has saved", async () => {
  host = await TestHost.start({ window: "headless" });
  const page = await host.page();
  const session = await page.context().newCDPSession(page);
  const minimized = async () => {
    const { bounds } = await session.send("Browser.getWindowForTarget");
    return bounds.windowState === "minimized";
  };

  // Twice: the browser asks the page only after a user's gesture, which the host renews.
  for (let time = 0; time < 2; time++) {
    await session.send("Page.close");
    await until(minimized);
    await page.evaluate(() => fetch("/").then((answer) => answer.text()));
    await host.fetch("/window/show", { method: "POST" });
    await until(async () => !(await minimized()));
  }

  const answer = await host.call(windowInfo, {});
  expect(answer).toMatchObject({ success: true, data: { size: { width: 1280, height: 800 } } });
  expect(await host.quit()).toBe(0);
});
