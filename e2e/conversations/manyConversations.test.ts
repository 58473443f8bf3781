import { expect, onTestFinished, test } from "vitest";
import { seedConversations } from "../support/seedConversations.ts";
import { reload, TestHost } from "../support/TestHost.ts";

test("14,000 conversations leave the page's storage to its settings, also where they had filled it", async () => {
  const host = await TestHost.start({ window: "headless" });
  onTestFinished(() => host.dispose());
  const page = await host.page();
  // The whole list is more than the storage can hold.
  const title = "A title of some length ".repeat(16);
  const seeds = Array.from({ length: 14_000 }, (_, number) => ({ id: `conversation-${number}`, title }));
  await seedConversations(host, seeds);

  const freeCharacters = () =>
    page.evaluate(() => 5 * 2 ** 20 - Object.entries(localStorage).flat().join("").length);
  // As the page of an earlier version left it, which kept all of the list there.
  await page.evaluate((length) => {
    const list = JSON.stringify({ state: { conversationIndex: {} }, version: 5 });
    localStorage.setItem("tavo-chat", list.padEnd(length));
  }, 5_000_000);
  await reload(page);
  await page.getByText("Recent 14000").waitFor();
  await expect.poll(freeCharacters).toBeGreaterThan(4_000_000);
});
