import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { openChatWindow, sendMessage } from "../support/chatWindow.ts";
import { answeredBy } from "../support/connectModel.ts";
import { filesHolding } from "../support/filesHolding.ts";
import { TestHost, until } from "../support/TestHost.ts";

/** A chat window, and what ends its program and gives the page of the next one. */
async function openTwice() {
  const opened = await openChatWindow();
  const { model } = opened;
  let { host } = opened;
  onTestFinished(async () => {
    await host.dispose();
    await model.stop();
  });
  const startAgain = async (end: "quit" | "kill") => {
    await host[end]();
    host = await TestHost.start({ window: "headless", home: host.home, env: answeredBy(model) });
    return host.page();
  };
  return { ...opened, startAgain };
}

test.each(["quit", "kill"] as const)(
  "after a %s, messages that waited for a turn are in the composer, and have begun none",
  async (end) => {
    const { model, host, page, startAgain } = await openTwice();
    model.play(["Dear", new Promise(() => {})]);
    await sendMessage(page, "Write to Ade");
    await page.locator(".answer").getByText("Dear").waitFor();
    await sendMessage(page, "Then to Chidi");
    await sendMessage(page, "And to Okafor");
    const kept = join(host.dataDirectory, "unsent-messages");
    const isKept = () => filesHolding(["Okafor"], kept).some((path) => path.endsWith(".json"));
    await until(() => existsSync(kept) && isKept());

    const next = await startAgain(end);
    await next.getByRole("navigation").getByRole("button", { name: "Write to Ade" }).click();
    const composer = next.locator("main .composer-editor");
    await until(async () => (await composer.innerText()) === "Then to Chidi\nAnd to Okafor");
    expect(model.requests).toHaveLength(1);
  },
);

test("photos that are more than one request can hold are at the next start beside the text that they belong to", async () => {
  const { host, page, startAgain } = await openTwice();
  const photos = Array.from({ length: 10 }, (_, number) => join(host.home, `${number}.jpg`));
  for (const photo of photos) writeFileSync(photo, Buffer.alloc(4 * 2 ** 20));
  const devTools = await page.context().newCDPSession(page);
  const data = { items: [], files: photos, dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await devTools.send("Input.dispatchDragEvent", { type, x: 600, y: 300, data });
  await page.getByRole("button", { name: "Remove image" }).nth(9).waitFor();
  await page.locator("main .composer-editor").fill("Describe these lamps");

  const text = (next: Page) => next.locator("main .composer-editor").getByText("Describe these lamps");
  await text(await startAgain("quit")).waitFor();
  // The photos are still being read.
  const next = await startAgain("quit");
  await text(next).waitFor();
  await next.getByRole("button", { name: "Remove image" }).nth(9).waitFor();
});
