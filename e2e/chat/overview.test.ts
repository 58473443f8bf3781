import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { readSessionUsage } from "../../shared/api/conversations.ts";
import { sendMessage } from "../support/chatWindow.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import type { TokenCounts } from "../support/modelServer/script.ts";
import { seedConversations, turn } from "../support/seedConversations.ts";
import { TestHost } from "../support/TestHost.ts";

const WIDE_TABLE = `|${" Column |".repeat(12)}\n|${"---|".repeat(12)}\n|${" Value |".repeat(12)}`;

let model: ModelServer;
let host: TestHost;
let page: Page;

beforeAll(async () => {
  model = await ModelServer.start();
  host = await TestHost.start();
  const messages = Array.from({ length: 1000 }, (_, number) =>
    turn(number, `**Answer** ${number}\n\n${number > 990 ? WIDE_TABLE : ""}`),
  );
  await seedConversations(host, [{ id: "Long", messages: messages.flat() }, { id: "Counted" }]);
  await host.quit();
  host = await TestHost.start({ window: "headless", home: host.home, env: answeredBy(model) });
  page = await host.page();
  await connectModel(page);
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
});

const open = (title: string) =>
  page.getByRole("navigation").first().getByText(title, { exact: true }).click();
const list = () => page.locator(".message-list");
const markers = () => page.locator("[data-overview-marker]");
const activeMarker = () =>
  page.locator("[data-overview-marker][aria-current]").getAttribute("data-overview-marker");
const row = (id: string | null) => page.locator(`[data-chat-anchor-key=${id}]`);
/** From the list's upper edge. */
const topOf = (id: string | null) =>
  row(id).evaluate((row) =>
    Math.round(
      row.getBoundingClientRect().top - (row.closest(".message-list")?.getBoundingClientRect().top ?? 0),
    ),
  );

const send = (text: string) => sendMessage(page, text);

test("the ring shows the model's counts, warns as the context fills, and keeps its numbers when a refresh fails", async () => {
  await open("Counted");
  const ring = page.getByRole("button", { name: /^Context use/ });
  await ring.waitFor();
  const colour = () => ring.locator("svg").evaluate((svg) => svg.style.stroke);
  let turns = 0;
  const play = async (usage: TokenCounts) => {
    model.play({ steps: [`Done ${++turns}`], usage });
    await send("Count");
    await list().getByText(`Done ${turns}`).waitFor();
    await page.getByRole("button", { name: "Stop", exact: true }).waitFor({ state: "detached" });
  };
  await play({ input: 1500, output: 250, cacheRead: 500 });
  await page.getByRole("button", { name: /^Context used: [\d.]+%/ }).hover();
  await expect
    .poll(() => page.locator("[data-slot=tooltip-content] > p").allTextContents())
    .toEqual(
      expect.arrayContaining([
        "Input1.5k",
        "Output250",
        "Cache read500",
        "Total tokens2.3k",
        "Cache hit rate25.0%",
      ]),
    );
  expect(await colour()).toContain("muted");

  const usage = await host.call(readSessionUsage, { conversationId: "Counted" });
  const contextWindow = (usage.success && usage.data?.context?.contextWindow) || 0;
  await play({ input: Math.round(contextWindow * 0.71), output: 1 });
  await expect.poll(colour).toContain("warning");
  model.otherwise = () => ["A summary"];
  await play({ input: Math.round(contextWindow * 0.902), output: 1 });
  await expect.poll(colour).toBe("rgb(239, 68, 68)");

  await page.route("**/session-usage", (route) => route.abort());
  await page.getByRole("button", { name: "New chat", exact: true }).first().click();
  await Promise.all([
    page.waitForEvent("requestfailed", (request) => request.url().includes("Counted")),
    open("Counted"),
  ]);
  expect(await ring.getAttribute("aria-label")).toContain("90.2%");
  await page.unroute("**/session-usage");
});

test("the rail stands beside the widest table, and a jump ends the following of a streaming answer", async () => {
  await open("Long");
  await expect.poll(() => markers().count()).toBe(24);
  const [rail, table] = await Promise.all([
    page.locator("[data-overview-ruler]").boundingBox(),
    page.locator(".table-frame").last().boundingBox(),
  ]);
  expect((table?.x ?? 0) - (rail?.x ?? 0)).toBeGreaterThanOrEqual(rail?.width ?? Infinity);

  const [more, end] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  model.play(["It begins", more.promise, "\n\nIt goes on.".repeat(20), "\n\nSo far", end.promise]);
  await send("Write");
  await list().getByText("It begins").waitFor();
  const marker = page.getByRole("button", { name: "Question: Question 985" });
  await marker.hover();
  await expect
    .poll(() => page.locator("[data-overview-preview] p").allInnerTexts())
    .toEqual(["Question 985", "Answer 985"]);
  await marker.click();
  await expect.poll(() => topOf("q985")).toBe(8);
  more.resolve();
  await list().getByText("So far").waitFor({ state: "attached" });
  end.resolve();
  await page.getByRole("button", { name: "Stop", exact: true }).waitFor({ state: "detached" });
  expect(await topOf("q985")).toBe(8);
  await expect.poll(activeMarker).toBe("q985");

  // The end of the answer has brought the keyboard back to the composer.
  await page.locator(".composer-editor:focus").waitFor();
  await marker.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await expect.poll(() => topOf("q987")).toBe(8);
});

test("older turns add markers without a jump, and in 1,000 turns the marker follows the reader", async () => {
  await markers().first().click();
  await expect.poll(() => markers().count()).toBeGreaterThan(40);
  await expect.poll(() => topOf("q976")).toBe(8);
  await expect.poll(activeMarker).toBe("q976");

  await list().evaluate(async (list) => {
    while (!list.querySelector("[data-chat-anchor-key=q0]")) {
      list.scrollTop = 0;
      await new Promise(requestAnimationFrame);
    }
  });
  for (const id of ["q333", "q334", "q0", "q777"]) {
    await row(id).evaluate((row) => row.scrollIntoView());
    await expect.poll(activeMarker).toBe(id);
  }
  expect(await markers().count()).toBeLessThan(100);
  const far = await markers().nth(5).getAttribute("data-overview-marker");
  await markers().nth(5).click();
  await expect.poll(() => topOf(far)).toBe(8);
});
