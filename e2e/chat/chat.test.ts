import { existsSync, globSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  commitConversationEvents,
  listConversations,
  replaceConversationIndex,
} from "../../shared/api/conversations.ts";
import type { ChatMessage, ConversationIndex } from "../../shared/conversation.ts";
import { FLUSH_PAGE } from "../../shared/pages.ts";
import { FOREIGN_TRADE_TOOLS, GENERAL_TOOLS, offeredTools, WINDOW_TOOLS } from "../support/agentTools.ts";
import { allRest, sendMessage } from "../support/chatWindow.ts";
import { answeredBy, closeSettings, connectModel } from "../support/connectModel.ts";
import { holdTimers } from "../support/holdTimers.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { reload, TestHost, until } from "../support/TestHost.ts";

let model: ModelServer;
let host: TestHost;
let page: Page;

beforeAll(async () => {
  model = await ModelServer.start();
  await openWindow();
  await connectModel(page);
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
});

async function openWindow(home?: string): Promise<void> {
  host = await TestHost.start({ window: "headless", home, env: answeredBy(model) });
  page = await host.page();
}

const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
const composer = () => page.locator(".composer-editor");
const list = () => page.locator(".message-list");
const conversation = (title: string) => page.getByRole("navigation").getByRole("button", { name: title });
const shownText = () => list().innerText();

const say = (text: string) => sendMessage(page, text);

test("half an answer stands there while the model waits; the clock ticks, and stopping works", async () => {
  model.play(["Half an answer", new Promise(() => {})], ["A whole one"]);
  await say("First question");
  await list().getByText("Half an answer").waitFor();
  const seconds = async () => Number.parseInt((await shownText()).split("Working time ")[1] ?? "", 10);
  const shown = await seconds();
  await until(async () => (await seconds()) > shown + 1);
  await press("Stop");
  await list().getByText("You stopped this answer").waitFor();
  await until(() => model.requests.at(-1)?.dropped);
  await say("Second question");
  await list().getByText("A whole one").waitFor();
  expect(await shownText()).toContain("Half an answer");
});

test("a run from the window has every tool", async () => {
  await press("New chat");
  model.play(["Many things."]);
  await say("What can you do?");
  await list().getByText("Many things.").waitFor();
  const expected = [...GENERAL_TOOLS, ...FOREIGN_TRADE_TOOLS, ...WINDOW_TOOLS];
  expect(offeredTools(model)).toEqual(expected.sort());
});

test("the agent writes a file: its work shows as it goes on, and is the same after a reload", async () => {
  await press("New chat");
  const signal = join(host.home, "go-on");
  model.play(
    [{ toolCall: "bash", arguments: { command: `until [ -e ${signal} ]; do sleep 0.05; done` } }],
    [{ toolCall: "write", arguments: { path: "buyers.csv", content: "Hoa Binh" } }],
    ["All buyers are in the list."],
  );
  await say("List the buyers");
  await list().getByText(`Run until [ -e ${signal}`).waitFor();
  writeFileSync(signal, "");
  await list().getByText("All buyers are in the list.").waitFor();
  await allRest(page);
  await list().getByText("8 B").waitFor();
  await list()
    .getByText(/^Working time/)
    .click();
  const before = await shownText();
  // As the page does before it reloads itself: the run's last writes follow its last word.
  await page.evaluate(`${FLUSH_PAGE}()`);
  await reload(page);
  await conversation("List the buyers").click();
  await list()
    .getByText(/^Working time/)
    .click();
  await expect.poll(shownText).toBe(before);
});

test("a command that deletes a folder besides other things is named as that, and can be refused", async () => {
  await press("New chat");
  const folder = join(host.home, "build");
  mkdirSync(folder);
  model.play([{ toolCall: "bash", arguments: { command: `ls && rm -rf ${folder}` } }], ["Then I leave it."]);
  await say("Tidy up");
  const dialog = page.getByRole("alertdialog", { name: "Delete a folder and everything in it" });
  await dialog.getByText("deleted files do not go to the recycle bin").waitFor();
  await dialog.getByRole("button", { name: "Deny" }).click();
  await list().getByText("Then I leave it.").waitFor();
  expect(existsSync(folder)).toBe(true);
});

test("markup of an answer stays text, and its links lead nowhere bad", async () => {
  await press("New chat");
  const markup = '<img src="x" onerror="document.title = `hit`"> <script>document.title = "hit"</script>';
  model.play([`${markup}\n\n[press](javascript:document.title='hit')\n\nThe end`]);
  await say("Say something bad");
  await list().getByText("The end").waitFor();
  await allRest(page);
  expect(await shownText()).toContain(markup);
  await list().getByText("press").click();
  expect(await page.title()).toBe("TavoAgent");
});

test("after a crash the answer stands as far as it was stored, with one notice, and nothing runs on", async () => {
  await press("New chat");
  model.play(
    ["This is stored.", { toolCall: "bash", arguments: { command: "true" } }],
    ["Never said", new Promise(() => {})],
  );
  // Every ten seconds a growing answer is stored: a slow machine would have more of it on disk than a quick one.
  await holdTimers(page, 10_000);
  await say("Work for long");
  await list().getByText("Never said").waitFor();
  const journals = () => globSync(join(host.dataDirectory, "conversations", "*", "events.jsonl"));
  await until(() => journals().some((file) => readFileSync(file, "utf8").includes("This is stored.")));
  await host.kill();
  await openWindow(host.home);
  await conversation("Work for long").click();
  await list().getByText("The previous conversation stopped").waitFor();
  await allRest(page);
  expect(await list().getByText("The previous conversation stopped").count()).toBe(1);
  await list().getByText("This is stored.").waitFor();
  model.play(["Here I am again"]);
  await say("Go on");
  await list().getByText("Here I am again").waitFor();
});

test("a conversation of 3,000 turns opens at its end, and stays still while older turns come in", async () => {
  await storeLongConversation("Long one", 3000);
  await conversation("Long one").click();
  await list().getByText("Answer 2999").waitFor();
  await expect.poll(distanceToEnd).toBeLessThan(1);
  const moves = await page.evaluate(scrollUpThroughOlderTurns);
  expect(Math.max(...moves)).toBeLessThan(2);
  expect(await list().locator("[data-chat-anchor-key]").count()).toBeGreaterThan(100);
});

test("the list follows an answer of blocks of any height until the reader scrolls up", async () => {
  const pieces = [
    "A line\n\n",
    `\`\`\`\n${"code\n".repeat(14)}\`\`\`\n\n`,
    "Two\n\nmore\n\n",
    "The last\n\n",
  ];
  const gates = pieces.map(() => Promise.withResolvers<void>());
  model.play(pieces.flatMap((piece, place) => [piece, gates[place]?.promise as Promise<void>]));
  await list().evaluate((element) => element.scrollTo(0, 0));
  await say("Write a lot");
  for (const [place, text] of ["A line", "code"].entries()) {
    await list().getByText(text).last().waitFor();
    await until(async () => (await distanceToEnd()) < 1);
    gates[place]?.resolve();
  }
  await list().getByText("more").last().waitFor();
  await list().hover();
  await page.mouse.wheel(0, -60);
  await until(async () => (await distanceToEnd()) > 50);
  const before = await list().evaluate((element) => element.scrollTop);
  gates[2]?.resolve();
  await list().getByText("The last").waitFor();
  expect(await list().evaluate((element) => element.scrollTop)).toBe(before);
  await press("Go to the newest message");
  gates[3]?.resolve();
  await allRest(page);
  await expect.poll(distanceToEnd).toBeLessThan(1);
});

test("a queued message goes out without taking the reader away from what he reads", async () => {
  const pause = Promise.withResolvers<void>();
  model.play(["A long read. ".repeat(1000), pause.promise], ["The next answer"]);
  await say("Tell me a story");
  await list().getByText("A long read").waitFor();
  await say("And another one");
  await list().hover();
  await page.mouse.wheel(0, -300);
  await until(async () => (await distanceToEnd()) > 250);
  const before = await list().evaluate((element) => element.scrollTop);
  pause.resolve();
  await list().getByText("The next answer").waitFor();
  await allRest(page);
  expect(await list().evaluate((element) => element.scrollTop)).toBe(before);
});

const distanceToEnd = () =>
  list().evaluate((element) => element.scrollHeight - element.clientHeight - element.scrollTop);

async function storeLongConversation(title: string, turns: number): Promise<void> {
  const messages = Array.from({ length: turns }, (_, turn): ChatMessage[] => {
    const shared = { timestamp: turn * 60_000, loopId: `turn-${turn}` };
    const answer = `Answer ${turn}\n\n${"- One more line\n".repeat(turn % 9)}`;
    return [
      { id: `question-${turn}`, role: "user", content: `Question ${turn}`, ...shared },
      { id: `answer-${turn}`, role: "assistant", content: answer, ...shared },
    ];
  }).flat();
  for (let start = 0; start < messages.length; start += 500) {
    const events = messages
      .slice(start, start + 500)
      .map((message) => ({ eventId: message.id, type: "message.upsert" as const, message }));
    await host.call(commitConversationEvents, { conversationId: "long", events });
  }
  const { data } = (await host.call(listConversations, {})) as { data: ConversationIndex };
  const now = Date.now();
  const entry = { id: "long", title, createdAt: now, updatedAt: now, messageCount: 0, workspacePath: null };
  await host.call(replaceConversationIndex, { entries: { ...data.entries, long: entry } });
  await reload(page);
}

/** Gives how far the first visible turn moved by itself at each step, in pixels. */
async function scrollUpThroughOlderTurns(): Promise<number[]> {
  const list = document.querySelector(".message-list") as HTMLElement;
  const turns = () => [...list.querySelectorAll("[data-chat-anchor-key]")];
  const frame = () => new Promise(requestAnimationFrame);
  const edge = list.getBoundingClientRect().top;
  const moves: number[] = [];
  for (let step = 0; step < 120; step++) {
    const first = turns().find((turn) => turn.getBoundingClientRect().bottom > edge);
    const [top, offset] = [first?.getBoundingClientRect().top ?? 0, list.scrollTop];
    list.scrollTop -= 300;
    const scrolled = offset - list.scrollTop;
    await frame();
    await frame();
    moves.push(Math.abs((first?.getBoundingClientRect().top ?? 0) - top - scrolled));
  }
  return moves;
}

test("without a key everything that was said and typed stays, and the way to the settings is there", async () => {
  await press("New chat");
  model.play(["The first answer"]);
  await say("The first question");
  await list().getByText("The first answer").waitFor();
  await allRest(page);
  await press("Settings");
  await press("Edit DeepSeek");
  await page.getByLabel("API key", { exact: true }).fill("");
  await page.keyboard.press("Enter");
  await closeSettings(page);
  const kept = await shownText();

  await say("The second question");
  await page.getByText("Connect an AI model first").waitFor();
  expect(await composer().innerText()).toBe("The second question");

  await list().getByText("The first question").hover();
  await press("Edit");
  await list().getByRole("textbox").fill("Another first question");
  await press("Save and send again");
  const refusal = page.getByText("No new answer");
  await refusal.waitFor();
  expect(await list().getByRole("textbox").inputValue()).toBe("Another first question");
  await press("Cancel");
  await refusal.waitFor({ state: "detached" });

  await list().getByText("The first answer").hover();
  await press("Regenerate");
  await refusal.waitFor();
  expect(await shownText()).toContain(kept);
});
