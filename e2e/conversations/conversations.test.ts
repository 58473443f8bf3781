import { execFileSync } from "node:child_process";
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import * as chat from "../../frontend/conversations/chat/chatStore.ts";
import { flushConversationWrites } from "../../frontend/conversations/storage/conversationStorage.ts";
import { listConversations, readAllConversationMessages } from "../../shared/api/conversations.ts";
import { listProjects } from "../../shared/api/projects.ts";
import type { ChatMessage } from "../../shared/conversation.ts";
import { buildExposingPages } from "../support/exposingPages.ts";
import { TestHost, until } from "../support/TestHost.ts";

let pages: string;
let host: TestHost;

beforeAll(async () => {
  pages = await buildExposingPages({ chatStore: "conversations/chat/chatStore.ts" });
});
afterAll(() => rmSync(pages, { recursive: true, force: true, maxRetries: 5 }));
afterEach(async () => {
  vi.unstubAllGlobals();
  await host?.dispose();
});

declare const chatStore: typeof chat;

async function openPage(home?: string): Promise<Page> {
  host = await TestHost.start({ window: "headless", home, args: [`--pages=${pages}`] });
  const page = await host.page();
  await page.waitForFunction(() => chatStore.useChatStore.getState().indexComplete);
  return page;
}

async function storedMessages(conversationId: string): Promise<ChatMessage[]> {
  const answer = await host.call(readAllConversationMessages, { conversationId });
  return answer.success ? answer.data.messages : [];
}

test("an old version's 1,300 messages and projects move to the host; a new start pages all back once", async () => {
  const ids = Array.from({ length: 1300 }, (_, number) => `m${number}`);
  let page = await openPage();
  const loaded = page.waitForEvent("load");
  await page.evaluate((messageIds) => {
    const messages = messageIds.map((id, number) => ({
      id,
      role: number % 2 === 0 ? "user" : "assistant",
      content: `Text ${number}`,
      timestamp: number,
      loopId: `run ${Math.floor(number / 2)}`,
    }));
    const old = { id: "old", title: "Old", createdAt: 1, updatedAt: 2, workspacePath: "/work", messages };
    const project = { id: "project", name: "Work", workspacePath: "/Work/" };
    // The page saves its own values when it goes; these must be there when the next one comes.
    const store = (key: string, state: object) =>
      localStorage.setItem(key, JSON.stringify({ state, version: 3 }));
    addEventListener("pagehide", () => {
      store("tavo-chat", { conversations: { old } });
      store("tavo-projects", { projects: { project } });
    });
    location.reload();
  }, ids);
  await loaded;
  await until(async () => (await storedMessages("old")).length === 1300);
  await until(() => page.evaluate(() => !localStorage.getItem("tavo-chat")?.includes("Text 7")));
  const { home } = host;
  await host.quit();

  page = await openPage(home);
  const paged = await page.evaluate(async () => {
    const { switchConversation, loadOlderMessages } = chatStore.useChatStore.getState();
    await switchConversation("old");
    const first = chatStore.useChatStore.getState().conversations.old?.messages.length;
    while (chatStore.useChatStore.getState().historyWindows.old?.hasMore) await loadOlderMessages("old");
    return { first, ids: chatStore.useChatStore.getState().conversations.old?.messages.map(({ id }) => id) };
  });
  expect(paged).toEqual({ first: 48, ids });
  const index = await host.call(listConversations, {});
  expect(index).toMatchObject({
    data: { entries: { old: { title: "Old", messageCount: 1300, projectId: "project" } } },
  });
  expect(await host.call(listProjects, {})).toMatchObject({ data: [{ id: "project", archived: false }] });
});

test("a commit whose answer gets lost neither loses nor doubles the text that follows", async () => {
  const page = await openPage();
  const id = await page.evaluate(async () => {
    const realFetch = globalThis.fetch;
    let losses = 2;
    globalThis.fetch = async (...request) => {
      const answer = await realFetch(...request);
      if (!String(request[0]).endsWith("/events") || losses-- <= 0) return answer;
      throw new TypeError("Failed to fetch");
    };
    const { createConversation, beginRun, appendTimelineText, finalizeTimelineText, finishStreaming } =
      chatStore.useChatStore.getState();
    const conversationId = createConversation();
    beginRun(
      conversationId,
      { id: "question", role: "user", content: "Go on", timestamp: 1 },
      { id: "answer", role: "assistant", content: "", timestamp: 2, isStreaming: true, timeline: [] },
    );
    appendTimelineText(conversationId, "answer", "The first half, ");
    await new Promise((resolve) => setTimeout(resolve, 400));
    appendTimelineText(conversationId, "answer", "the second half.");
    finalizeTimelineText(conversationId, "answer");
    finishStreaming(conversationId, "answer");
    return conversationId;
  });
  await expect
    .poll(() => storedMessages(id))
    .toMatchObject([
      { id: "question", content: "Go on" },
      { id: "answer", content: "The first half, the second half." },
    ]);
});

test("what an answer said a moment before the program was quit is there at the next start", async () => {
  const page = await openPage();
  const id = await page.evaluate(() => {
    const { createConversation, beginRun, appendTimelineText } = chatStore.useChatStore.getState();
    const conversationId = createConversation();
    beginRun(
      conversationId,
      { id: "question", role: "user", content: "Go on", timestamp: 1 },
      { id: "answer", role: "assistant", content: "", timestamp: 2, isStreaming: true, timeline: [] },
    );
    appendTimelineText(conversationId, "answer", "Half an ");
    appendTimelineText(conversationId, "answer", "answer");
    return conversationId;
  });
  await host.quit();
  host = await TestHost.start({ home: host.home });
  expect(await storedMessages(id)).toMatchObject([
    { id: "question" },
    { id: "answer", content: "Half an answer", termination: { reason: "user_stop" } },
  ]);
  expect(await host.call(listConversations, {})).toMatchObject({
    data: { entries: { [id]: { title: "Go on", messageCount: 2 } } },
  });
});

test("a page that is loaded anew takes along what several answers have said", async () => {
  const page = await openPage();
  const text = "报价".repeat(4500);
  const loaded = page.waitForEvent("load");
  const ids = await page.evaluate((content) => {
    setTimeout(() => location.reload());
    return [1, 2, 3].map(() => {
      const { createConversation, beginRun, appendTimelineText } = chatStore.useChatStore.getState();
      const conversationId = createConversation();
      beginRun(
        conversationId,
        { id: "question", role: "user", content: "Go on", timestamp: 1 },
        { id: "answer", role: "assistant", content: "", timestamp: 2, isStreaming: true, timeline: [] },
      );
      appendTimelineText(conversationId, "answer", content);
      return conversationId;
    });
  }, text);
  await loaded;
  for (const id of ids) await until(async () => JSON.stringify(await storedMessages(id)).includes(text));
});

test.runIf(process.platform === "linux")("a deleted conversation makes room on a full disk", async () => {
  const page = await openPage();
  const id = await page.evaluate(() => {
    const { createConversation, addMessage } = chatStore.useChatStore.getState();
    const conversationId = createConversation();
    addMessage(conversationId, { id: "question", role: "user", content: "Large", timestamp: 1 });
    return conversationId;
  });
  const folder = join(host.dataDirectory, "conversations", id);
  await until(() => existsSync(folder));
  // From now on every write fails, as on a full disk.
  execFileSync("prlimit", [`--pid=${host.pid}`, "--fsize=0:unlimited"]);
  await page.evaluate((conversationId) => {
    chatStore.useChatStore.getState().deleteConversation(conversationId);
  }, id);
  await until(() => !existsSync(folder));
  execFileSync("prlimit", [`--pid=${host.pid}`, "--fsize=unlimited:unlimited"]);
});

test("a page that outlives a killed host stores the rest of the answer with the next one", async () => {
  // The program's window ends with the host. The page's code runs here instead, as in a browser of its own.
  const connect = () =>
    vi.stubGlobal("window", { __TAVOAGENT_CONFIG__: { apiBase: host.apiBase, apiToken: host.apiToken } });
  host = await TestHost.start();
  connect();
  const store = chat.useChatStore.getState();
  const id = store.createConversation();
  store.beginRun(
    id,
    { id: "question", role: "user", content: "Work", timestamp: 1 },
    { id: "answer", role: "assistant", content: "", timestamp: 2, isStreaming: true, timeline: [] },
  );
  const step = async (number: number) => {
    store.upsertToolCall(id, "answer", { id: `${number}`, name: "step", input: {}, isExecuting: true });
    store.updateToolCall(id, "answer", `${number}`, { result: `Result ${number}` });
    store.appendTimelineText(id, "answer", `${number} `);
    await new Promise((resolve) => setTimeout(resolve, 20));
  };
  for (let number = 0; number < 50; number++) {
    if (number === 25) void host.kill();
    await step(number);
  }
  await expect(flushConversationWrites(id)).rejects.toThrow();

  host = await TestHost.start({ home: host.home });
  connect();
  store.finalizeTimelineText(id, "answer");
  store.finishStreaming(id, "answer");
  await flushConversationWrites(id);
  const numbers = Array.from({ length: 50 }, (_, number) => number);
  expect(await storedMessages(id)).toMatchObject([
    { id: "question" },
    {
      id: "answer",
      content: numbers.map((number) => `${number} `).join(""),
      toolCalls: numbers.map((number) => ({ result: `Result ${number}` })),
    },
  ]);
});
