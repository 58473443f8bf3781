import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { accessibilityFaults } from "../support/accessibility.ts";
import { openChatWindow, sendMessage } from "../support/chatWindow.ts";
import type { ModelServer } from "../support/modelServer/ModelServer.ts";
import type { TestHost } from "../support/TestHost.ts";
import { call, ScriptsByTask } from "./support/ScriptsByTask.ts";

let model: ModelServer;
let scripts: ScriptsByTask;
let host: TestHost;
let page: Page;

beforeAll(async () => {
  ({ model, host, page } = await openChatWindow());
  scripts = new ScriptsByTask(model);
});
afterAll(async () => {
  await host.dispose();
  await model.stop();
});

const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
const rows = async () =>
  (await page.locator(".subagent-run").allInnerTexts()).map((text) => text.replaceAll("\n", " | "));

async function say(text: string): Promise<void> {
  await press("New chat");
  await sendMessage(page, text);
}

test("the rows say who is at what, and a stop ends those that still work", async () => {
  const tasks = [
    { agent: "scout", task: "Find  buyers\nin Vietnam" },
    { agent: "scout", task: "Find buyers in Germany" },
    { agent: "worker", task: "Write the offer" },
  ];
  scripts.on("Plan the fair", call("subagent", { tasks }));
  scripts.on("Find  buyers", ["Three buyers."]);
  scripts.on("Find buyers in Germany", { status: 401, message: "The key was refused" });
  scripts.on("Write the offer", call("bash", { command: "sleep 600" }));
  await say("Plan the fair");
  await expect
    .poll(rows)
    .toEqual([
      "scout | Done | Find buyers in Vietnam",
      expect.stringMatching(/^scout \| Failed \| .*The key was refused/),
      "worker | Working | Working on: Write the offer | Running a command · Turn 1 · Tool calls: 1",
    ]);
  expect(await accessibilityFaults(page, ".task-block")).toEqual([]);

  await press("Stop");
  await page.locator('.task-header[aria-expanded="false"]').click();
  await expect.poll(async () => (await rows())[2]).toBe("worker | Stopped | Write the offer");
});

test("the rows of a background run end by themselves after their turn", async () => {
  const go = Promise.withResolvers<void>();
  const tasks = ["Catalogue", "Price list"].map((task) => ({ agent: "worker", task }));
  scripts.on("In the background", call("subagent", { tasks, async: true }), ["It is under way."]);
  scripts.on("Catalogue", [go.promise, "Ready."]);
  scripts.on("Price list", [go.promise, { failure: "The model is gone" }]);
  await say("In the background");
  await page.getByText("It is under way.").waitFor();
  await page.locator('.task-header[aria-expanded="false"]').click();
  await expect.poll(rows).toEqual(tasks.map(({ task }) => `worker | Working | Working on: ${task}`));
  go.resolve();
  await expect
    .poll(rows)
    .toEqual([
      "worker | Done | Catalogue",
      expect.stringMatching(/^worker \| Failed \| .*The model is gone/),
    ]);
});
