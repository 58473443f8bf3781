import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { listConversations } from "../../shared/api/conversations.ts";
import { sendNotification } from "../../shared/api/notifications.ts";
import { allRest, openChatWindow, sendMessage } from "../support/chatWindow.ts";
import type { ModelServer } from "../support/modelServer/ModelServer.ts";
import { reload, type TestHost } from "../support/TestHost.ts";

let model: ModelServer;
let host: TestHost;
let page: Page;

beforeAll(async () => {
  ({ model, host, page } = await openChatWindow());
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
});
beforeEach(() => press("New chat"));

const button = (name: string) => page.getByRole("button", { name, exact: true }).first();
const press = (name: string) => button(name).click();
const answer = (text: string) => page.locator(".answer .markdown").getByText(text);

const notice = (text: string | RegExp) => page.locator(".run-notice").getByText(text);

const say = (text: string) => sendMessage(page, text);

async function reopen(title: string): Promise<void> {
  await page.getByRole("navigation").getByRole("button", { name: title }).click();
  await page.locator(".user-bubble").first().waitFor();
}

test("a model that fails is asked again in plain view, and what it does not answer looks like a failure", async () => {
  const pause = Promise.withResolvers<void>();
  model.play({ status: 503, headers: { "retry-after-ms": "1" } }, [pause.promise]);
  await say("Hello");
  await page.getByText("Trying again").waitFor();
  pause.resolve();
  await page.locator(".run-notice.is-failure").getByText("The model gave no answer").waitFor();
  expect(await page.locator(".answer .markdown").count()).toBe(0);
  model.play(["Hello again"]);
  await press("Try again");
  await answer("Hello again").waitFor();

  model.play({ status: 400, message: "Content Exists Risk" });
  // For whoever has minimised the window.
  const notification = page.waitForRequest(
    (request) => request.postData()?.includes('"Agent error"') === true,
  );
  await say("Go on");
  await page.locator(".run-notice.is-failure").getByText("rules for content").waitFor();
  expect((await notification).url()).toContain(sendNotification.path);
});

test("what the agent has failed to change stands below its answer, whatever it says, until a call has done it", async () => {
  const saving = (content: string) => ({
    toolCall: "knowledge_upsert",
    arguments: { path: "Sales/Terms", content },
  });
  const refused = saving("no heading");
  model.play([refused], ["I have noted it"]);
  await say("Note it");
  await notice("Not completed: Write a knowledge page: Sales/Terms").waitFor();
  model.play([refused], [saving("# Terms\n\n30 days")], ["Now I have"]);
  await say("Really?");
  await answer("Now I have").waitFor();
  await page.getByText("Working time").nth(1).waitFor();
  expect(await notice("Not completed").count()).toBe(1);
});

test("a file that the agent has not changed is named below its answer, unless another call has changed it", async () => {
  const [list, other] = ["orders.csv", "other.csv"].map((name) => join(host.home, name)) as [string, string];
  for (const file of [list, other]) writeFileSync(file, "4718\n");
  const edit = (path: string, old_text: string) => ({
    toolCall: "edit",
    arguments: { path, old_text, new_text: "4719" },
  });
  model.play([edit(list, "4717"), edit(other, "4718")], ["Both are changed"]);
  await say("Change both");
  await notice(/^Not completed: .*orders\.csv$/).waitFor();
  model.play([edit(list, "4717")], [edit(list, "4718")], [edit(list, "4718")], ["Now they are"]);
  await say("Really?");
  await answer("Now they are").waitFor();
  await page.getByText("Working time").nth(1).waitFor();
  expect(await notice(/Not completed/).count()).toBe(1);
});

test("after a failure the agent goes on, and does nothing a second time", async () => {
  const sent = join(host.home, "sent.txt");
  const sending = (to: string) => ({ toolCall: "bash", arguments: { command: `echo ${to} >> ${sent}` } });
  model.play([sending("Ade"), sending("Chidi")], { status: 400, message: "No credit" }, ["Both have it"]);
  await say("Send it to both");
  await press("Continue");
  await answer("Both have it").waitFor();
  await allRest(page);
  expect(model.refusals).toEqual([]);
  expect(readFileSync(sent, "utf8")).toBe("Ade\nChidi\n");
});

test("an edited question that the model refuses costs neither the old answers nor the new text", async () => {
  model.play(["One"], ["Two"], { status: 400, message: "No credit" });
  for (const [question, reply] of [
    ["First", "One"],
    ["Second", "Two"],
  ] as const) {
    await say(question);
    await answer(reply).waitFor();
  }
  await page.locator(".user-bubble").first().hover();
  await press("Edit");
  await page.getByRole("textbox", { name: "Edit" }).fill("First again");
  await press("New chat");
  await reopen("First");
  await press("Save and send again");
  await press("Start again");
  await page.getByText("No credit").waitFor();
  expect(await page.getByRole("textbox", { name: "Edit" }).inputValue()).toBe("First again");
  await press("Cancel");
  await reload(page);
  await reopen("First");
  expect(await page.locator(".user-bubble").allInnerTexts()).toEqual(["First", "Second"]);
  expect(await page.locator(".answer .markdown").allInnerTexts()).toEqual(["One", "Two"]);
});

test("short answers are still there when the page is loaded anew as soon as they show", async () => {
  for (const text of ["One", "Two", "Three", "Four"]) {
    model.play([`Answer ${text}`]);
    await press("New chat");
    await say(`Question ${text}`);
    await answer(`Answer ${text}`).waitFor();
    await reload(page);
    await reopen(`Question ${text}`);
    await answer(`Answer ${text}`).waitFor();
  }
});

test("an answer that a reload cuts off is there as far as it had come, and blames no connection", async () => {
  // The last one is more than a page can send while it goes.
  for (const beginning of ["Five", "Six", "Seven", "Eight ".repeat(10_000)]) {
    const [title = ""] = beginning.split(" ");
    const words = Array.from({ length: 100 }, (_, number) => [`${number} `, delay(20 * number)]).flat();
    model.play([`${beginning} `, ...words, new Promise(() => {})]);
    await press("New chat");
    await say(`Question ${title}`);
    await answer(" 9 10 ").waitFor();
    await reload(page);
    await reopen(`Question ${title}`);
    await page.getByText("The answer ended unexpectedly").waitFor();
    const shown = await page.locator(".answer").innerText();
    expect(shown.replace(beginning.trim(), "")).toMatch(/^\s*0 1 2 [\d ]+\s+The answer ended unexpectedly\s/);
  }
});

test("a chat keeps its title when a killed browser leaves an older copy of the list", async () => {
  model.play(["One"]);
  await say("Prices for Oslo");
  await answer("One").waitFor();
  await expect
    .poll(async () => JSON.stringify(await host.call(listConversations, {})))
    .toContain("Prices for Oslo");
  await page.evaluate(() => {
    const copy = JSON.parse(localStorage.getItem("tavo-chat") ?? "{}");
    const [entry] = Object.values<{ id: string; title: string; updatedAt: number }>(
      copy.state.conversationIndex,
    ).filter(({ title }) => title === "Prices for Oslo");
    if (entry) Object.assign(entry, { title: "New chat", updatedAt: entry.updatedAt - 60_000 });
    localStorage.setItem("tavo-chat", JSON.stringify(copy));
    localStorage.setItem("tavo-conversation-unsent", JSON.stringify([entry?.id]));
    Storage.prototype.setItem = () => {};
  });
  await reload(page);
  await reopen("Prices for Oslo");
});

test("quitting and leaving the settings ask before something is lost", async () => {
  const question = page.getByRole("alertdialog");
  const pause = Promise.withResolvers<void>();
  model.play(["Dear Mr", pause.promise, " Okafor"]);
  await say("Write to him");
  await answer("Dear Mr").waitFor();
  await press("Quit TavoAgent");
  await question.getByRole("button", { name: "Cancel" }).click();
  pause.resolve();
  await answer("Dear Mr Okafor").waitFor();

  await press("Settings");
  await page
    .getByRole("dialog")
    .getByRole("button", { name: /DeepSeek/, expanded: false })
    .first()
    .click();
  await page.getByLabel("API key", { exact: true }).fill("sk-new");
  await press("Close");
  await question.getByRole("button", { name: "Keep editing" }).click();
  expect(await page.getByLabel("API key", { exact: true }).inputValue()).toBe("sk-new");
  await press("Close");
  await question.getByRole("button", { name: "Discard" }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });

  // As on a full disk.
  const storing = "**/conversations/*/events";
  await page.route(storing, (route) => route.abort());
  await say("And to her");
  await page.locator(".run-notice.is-failure").waitFor();
  await press("Quit TavoAgent");
  await question.getByText("Some messages could not be saved").waitFor();
  await question.getByRole("button", { name: "Cancel" }).click();
  await page.unroute(storing);
});

test("who looks elsewhere is told of a question, is led to it, and reads that it has gone unanswered", async () => {
  await page.evaluate(() => {
    document.hasFocus = () => false;
    const { now } = Date;
    const notices: (Notification & { text: string })[] = [];
    class Notice extends EventTarget {
      static permission = "granted";
      text: string;
      constructor(title: string, { body }: NotificationOptions) {
        super();
        this.text = `${title}: ${body}`;
        notices.push(this as unknown as (typeof notices)[number]);
      }
    }
    Object.assign(globalThis, {
      Notification: Notice,
      notices,
      twoMinutesPass: () => {
        Date.now = () => now() + 120_000;
      },
    });
  });
  const inPage = <Result>(expression: string) => page.evaluate<Result>(expression);
  model.play([{ toolCall: "bash", arguments: { command: "rm -r offers" } }], ["I have left it."]);
  await say("Remove the old offers");
  const dialog = page.getByRole("alertdialog");
  await dialog.getByText("If you don't answer by").waitFor();
  await expect
    .poll(() => inPage("notices.map(({ text }) => text)"))
    .toEqual(["Permission request: “Remove the old offers”"]);

  await inPage("twoMinutesPass()");
  await dialog.getByText("Nobody answered by").waitFor();
  await dialog.getByRole("button", { name: "OK" }).click();
  await press("New chat");
  await inPage('notices[0].dispatchEvent(new Event("click"))');
  await answer("I have left it.").waitFor();
  // Its clock is two minutes ahead, and the next question would count as unanswered at once.
  await reload(page);
});

test.skipIf(process.platform === "win32")(
  "a run whose window dies during an approval is stopped",
  async () => {
    const drafts = join(host.home, "drafts");
    mkdirSync(drafts);
    model.play([{ toolCall: "bash", arguments: { command: `rm -r ${drafts}` } }], ["Going on"]);
    await press("New chat");
    await say("Clean up");
    await page.getByRole("alertdialog").waitFor();
    // A chat gets its title a moment after its first message.
    await expect
      .poll(async () => JSON.stringify(await host.call(listConversations, {})))
      .toContain("Clean up");

    host.expectNewWindow();
    process.kill(host.browserPid, "SIGKILL");
    page = await host.page();
    await reopen("Clean up");
    await say("Leave it");
    await answer("Going on").waitFor();
    expect(existsSync(drafts)).toBe(true);
  },
);
