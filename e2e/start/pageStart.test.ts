import { afterEach, expect, test } from "vitest";
import { TestHost } from "../support/TestHost.ts";

let host: TestHost;
afterEach(() => host?.dispose());

test("a page whose program does not load says so after 10 s, even when the program comes later", async () => {
  host = await TestHost.start({ window: "headless" });
  const page = await host.page();
  const session = await page.context().newCDPSession(page);
  await session.send("Network.enable");
  await session.send("Network.setBlockedURLs", { urls: ["*.js"] });
  await page.clock.install({ time: 0 });
  // From here on only the test moves the time. Until then it goes on: a busy machine must not be past that moment.
  await page.clock.pauseAt(3_600_000);
  const loaded = page.waitForEvent("load");
  await page.evaluate(() => location.reload());
  await loaded;
  await page.clock.runFor(9_000);
  expect(await page.locator("#tavo-boot").count()).toBe(1);
  await page.clock.runFor(1_000);
  const failure = "Loading failed — please restart the application.";
  expect(await page.locator("#root").textContent()).toBe(failure);

  await session.send("Network.setBlockedURLs", { urls: [] });
  const program = await page.locator("script[type=module]").getAttribute("src");
  // Under its own address the browser remembers the failure.
  await page.addScriptTag({ type: "module", url: `${program}?again` });
  await page.waitForFunction(() => "__TAVOAGENT_CONFIG__" in window);
  await page.clock.runFor(10_000);
  expect(await page.locator("#root").textContent()).toBe(failure);
});
