import { existsSync, mkdirSync, rmSync } from "node:fs";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { pipeline } from "node:stream";
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import type * as ChatStore from "../../frontend/conversations/chat/chatStore.ts";
import type * as RunClient from "../../frontend/run/backendChat.ts";
import type * as Confirmations from "../../frontend/run/confirmations/pendingConfirmations.ts";
import type * as SettingsStore from "../../frontend/settings/settingsStore.ts";
import { readAllConversationMessages } from "../../shared/api/conversations.ts";
import { readTodos } from "../../shared/api/todos.ts";
import type { ChatAssistantMessage, ChatMessage } from "../../shared/conversation.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { buildExposingPages } from "../support/exposingPages.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost, until } from "../support/TestHost.ts";

declare const chatStore: typeof ChatStore;
declare const settingsStore: typeof SettingsStore;
declare const runClient: typeof RunClient;
declare const confirmations: typeof Confirmations;

let pages: string;
let model: ModelServer;
let host: TestHost;
let page: Page;
let id: string;

beforeAll(async () => {
  pages = await buildExposingPages({
    chatStore: "conversations/chat/chatStore.ts",
    settingsStore: "settings/settingsStore.ts",
    runClient: "run/backendChat.ts",
    confirmations: "run/confirmations/pendingConfirmations.ts",
  });
});
afterAll(() => rmSync(pages, { recursive: true, force: true, maxRetries: 5 }));
beforeEach(async () => {
  model = await ModelServer.start();
  await openPage();
  await connectModel(page);
  id = await newConversation();
});
afterEach(async () => {
  await Promise.all([host.dispose(), model.stop()]);
});

async function openPage(home?: string): Promise<void> {
  host = await TestHost.start({
    window: "headless",
    home,
    env: answeredBy(model),
    args: [`--pages=${pages}`],
  });
  page = await host.page();
  await page.waitForFunction(() => chatStore.useChatStore.getState().indexComplete);
}

const newConversation = () => page.evaluate(() => chatStore.useChatStore.getState().createConversation());

/** Begins a turn; resolves when it has ended, with the name and message of its failure. */
const say = (text: string, conversationId = id) =>
  page.evaluate(
    ([conversation, message]) =>
      runClient.runBackendChat(conversation, message).then(
        () => "completed",
        (error: Error) => `${error.name}: ${error.message}`,
      ),
    [conversationId, text] as const,
  );
const messages = (conversationId = id) =>
  page.evaluate(
    (conversation): ChatMessage[] =>
      chatStore.useChatStore.getState().conversations[conversation]?.messages ?? [],
    conversationId,
  );
const answer = async (conversationId = id) => (await messages(conversationId)).at(-1) as ChatAssistantMessage;
const stop = () =>
  page.evaluate((conversation) => chatStore.useChatStore.getState().cancelStreaming(conversation), id);

test("eight conversations stream at once, and the page still reaches the host", async () => {
  const pause = Promise.withResolvers<void>();
  model.otherwise = () => ["Hel", pause.promise, "lo"];
  const ids = await Promise.all(Array.from({ length: 8 }, newConversation));
  const runs = ids.map((conversation) => say("Hi", conversation));
  for (const conversation of ids) await until(async () => (await answer(conversation))?.timeline?.length);
  const reached = await page.evaluate((base) => fetch(`${base}/health`).then(({ ok }) => ok), host.apiBase);
  expect(reached).toBe(true);
  pause.resolve();
  expect(await Promise.all(runs)).toEqual(ids.map(() => "completed"));
  for (const conversation of ids) expect(await answer(conversation)).toMatchObject({ content: "Hello" });
});

test("the user stops a run from its first moment on, and the next message works", async () => {
  model.play(["Never ", new Promise(() => {})]);
  const sayAndStop = (text: string) =>
    page.evaluate(
      async ([conversation, message]) => {
        const { cancelStreaming } = chatStore.useChatStore.getState();
        const onRunStarted = () => cancelStreaming(conversation);
        await runClient.runBackendChat(conversation, message, { onRunStarted });
        return chatStore.useChatStore.getState().conversations[conversation]?.status;
      },
      [id, text] as const,
    );
  expect(await sayAndStop("Go")).toBe("completed");
  expect(model.requests).toEqual([]);
  const run = say("Go");
  await until(async () => (await answer()).timeline?.length);
  await stop();
  expect(await run).toBe("completed");
  expect(await answer()).toMatchObject({ content: "Never ", termination: { reason: "user_stop" } });
  model.play(["Yes."]);
  expect(await say("Again")).toBe("completed");
  expect(await answer()).toMatchObject({ content: "Yes." });

  // No model has heard of these, and yet it can go on with them.
  await sayAndStop("Write to Nowak");
  await sayAndStop("Delete the list");
  model.play(["Written."]);
  await say("Go on");
  const heard = JSON.stringify(model.requests.at(-1)?.body.messages);
  expect(heard).toMatch(/Yes\..*Write to Nowak.*was stopped here.*Delete the list.*was stopped here.*Go on/);
  expect(heard.split("Again")).toHaveLength(2);
});

test.each([
  ["allowed", true],
  ["refused", false],
])("a deletion that the user has %s", async (_, allowed) => {
  const folder = join(host.home, "old");
  mkdirSync(folder);
  model.play([{ toolCall: "bash", arguments: { command: `rm -rf ${folder}` } }], ["Ready."]);
  const run = say("Tidy up");
  await page.waitForFunction(() => confirmations.getPendingConfirm());
  expect(existsSync(folder)).toBe(true);
  await page.evaluate((decision) => {
    confirmations.resolveConfirm(confirmations.getPendingConfirm()?.confirmId ?? "", decision);
  }, allowed);
  expect(await run).toBe("completed");
  expect(await answer()).toMatchObject({ content: "Ready.", toolCalls: [{ isError: !allowed }] });
  expect(existsSync(folder)).toBe(!allowed);
});

test("a lost connection ends the answer with what it has said and the reason, and the host's run with it", async () => {
  const { port, cut, close } = await cuttableWay(Number(new URL(host.apiBase).port));
  await page.evaluate((apiBase) => {
    const { __TAVOAGENT_CONFIG__: configuration } = window as unknown as Record<string, { apiBase: string }>;
    if (configuration) configuration.apiBase = apiBase;
  }, `http://127.0.0.1:${port}/api/v1`);
  model.play(["Half", new Promise(() => {})], ["Whole."]);
  const run = say("Go");
  await until(async () => (await answer())?.timeline?.length);
  cut();
  expect(await run).toMatch(/^ConnectionLostError/);
  expect(await answer()).toMatchObject({
    content: expect.stringMatching(/^Half\n\n./),
    isStreaming: false,
    termination: { reason: "network_error" },
  });
  await until(() => model.requests[0]?.dropped);
  expect(await say("Again")).toBe("completed");
  close();
});

/** Leads to the host's port through connections that can be cut. */
async function cuttableWay(hostPort: number): Promise<{ port: number; cut(): void; close(): void }> {
  const open = new Set<Socket>();
  const server = createServer((socket) => {
    const onward = connect(hostPort, "127.0.0.1");
    open.add(socket);
    pipeline(socket, onward, socket, () => open.delete(socket));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const cut = () => {
    for (const socket of open) socket.destroy();
  };
  return {
    port: (server.address() as AddressInfo).port,
    cut,
    close() {
      server.close();
      cut();
    },
  };
}

test("what a long answer has said is there after a crash, and one line tells that it was cut off", async () => {
  const todos = [{ subject: "Compare prices", status: "in_progress" }];
  model.play([{ toolCall: "todo", arguments: { todos } }], ["Half an answer", new Promise(() => {})]);
  void say("Tell me all").catch(() => {});
  const conversationId = id;
  await until(async () => {
    const stored = await host.call(readAllConversationMessages, { conversationId });
    return JSON.stringify(stored).includes("Half an answer");
  });
  const { home } = host;
  await host.kill();
  await openPage(home);
  await page.evaluate(
    (conversation) => chatStore.useChatStore.getState().switchConversation(conversation),
    id,
  );
  await page.getByText("The answer ended unexpectedly").waitFor();
  await until(async () => {
    const list = await host.call(readTodos, { conversationId });
    return list.success && list.data?.items[0]?.status === "pending";
  });
  await until(() => !existsSync(join(host.dataDirectory, "conversations", id, "checkpoint.json")));
  expect(await messages()).toMatchObject([
    { content: "Tell me all" },
    { content: "Half an answer", termination: { reason: "unknown" } },
  ]);
});

const command = { toolCall: "bash", arguments: { command: "sleep 60" } };

test.each([
  [
    "crash before the first word",
    "kill",
    new Promise(() => {}),
    { content: expect.stringMatching(/^⚠️/), isSystem: true },
  ],
  ["crash amid a command", "kill", command, { toolCalls: [{}], termination: { reason: "unknown" } }],
  ["quit amid a command", "quit", command, { toolCalls: [{}], termination: { reason: "user_stop" } }],
] as const)("after a %s the next start shows how far the run had come", async (_, end, step, shown) => {
  model.play([step]);
  void say("Wait").catch(() => {});
  await until(() => existsSync(join(host.dataDirectory, "conversations", id, "checkpoint.json")));
  const conversationId = id;
  await until(async () => {
    const stored = JSON.stringify(await host.call(readAllConversationMessages, { conversationId }));
    // A command that takes longer than a second is stored while it runs.
    return stored.includes(step === command ? "sleep 60" : "Wait");
  });
  const { home } = host;
  await host[end]();
  await openPage(home);
  await page.evaluate((conversation) => chatStore.useChatStore.getState().loadConversation(conversation), id);
  await until(async () => (await messages()).length > 1);
  expect(await messages()).toMatchObject([{ role: "user", content: "Wait" }, shown]);
});
