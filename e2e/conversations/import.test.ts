import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { afterEach, expect, test, vi } from "vitest";
import type { ShareBundle } from "../../frontend/conversations/share/ShareBundle.ts";
import { seedConversations, turn } from "../support/seedConversations.ts";
import { TestHost } from "../support/TestHost.ts";

const MIB = 1024 * 1024;

const stops: (() => unknown)[] = [];
afterEach(async () => {
  for (const stop of stops.splice(0).reverse()) await stop();
  vi.unstubAllGlobals();
});

async function startHost(home?: string): Promise<TestHost> {
  const host = await TestHost.start({ home });
  stops.push(() => host.dispose());
  return host;
}

/** The page's modules, fresh as after a start, without a window. */
async function openStore({ apiBaseInNode: apiBase, apiToken }: TestHost, feedback?: string) {
  vi.resetModules();
  vi.stubGlobal("window", { __TAVOAGENT_CONFIG__: { apiBase, apiToken, services: { feedback } } });
  const { useChatStore } = await import("../../frontend/conversations/chat/chatStore.ts");
  const { startConversationIndex } = await import("../../frontend/conversations/index/conversationIndex.ts");
  const { useToastStore } = await import("../../frontend/shell/toasts/toastStore.ts");
  const outputs = await import("../../frontend/conversations/outputs/outputSnapshots.ts");
  stops.push(await startConversationIndex());
  return { store: useChatStore.getState, toasts: () => useToastStore.getState().toasts, ...outputs };
}

test("a bundle comes to life under another home folder, also when the host fails at first", async () => {
  const first = await startHost();
  await seedConversations(first, [
    { id: "offer", title: "报价", messages: turn(1, "It is in /home/li/报价.md") },
  ]);
  let app = await openStore(first);
  const data = Buffer.from("扳手 10 元").toString("base64");
  await app.installSharedAttachments("offer", {
    file: {
      originalPath: "/home/li/报价.md",
      basename: "报价.md",
      source: "tool-output",
      sizeBytes: 13,
      data,
    },
  });
  const bundle = JSON.stringify(await app.store().exportConversationForShare("offer"));

  const second = await startHost();
  app = await openStore(second);
  const realFetch = fetch;
  vi.stubGlobal("fetch", (url: string, init: RequestInit) =>
    url.endsWith("install-shared") ? Promise.reject(new TypeError("Failed to fetch")) : realFetch(url, init),
  );
  const id = app.store().importConversation(bundle) ?? "";
  expect(app.store().activeConversationId).toBe(id);
  await expect.poll(app.toasts).toMatchObject([{ type: "error" }]);
  vi.stubGlobal("fetch", realFetch);
  await expect.poll(() => app.store().outputsRev[id]).toBe(1);
  expect(app.toasts()).toEqual([]);

  await second.quit();
  app = await openStore(await startHost(second.home));
  await app.store().loadConversation(id);
  expect(app.store().conversations[id]).toMatchObject({
    title: "报价",
    importedFrom: { schemaVersion: 1 },
    messages: [{ content: "Question 1" }, { content: "It is in ~/报价.md" }],
  });
  const file = await app.resolveFileSource(id, "~/报价.md", null);
  expect(file.status === "available" && readFileSync(file.path, "utf8")).toBe("扳手 10 元");
});

test("a plain export holds what is not loaded too and comes back as a new conversation; other texts change nothing", async () => {
  const host = await startHost();
  await seedConversations(host, [
    { id: "long", messages: Array.from({ length: 30 }, (_, number) => turn(number, "Fine")).flat() },
  ]);
  const { store } = await openStore(host);
  await store().loadConversation("long");
  for (const server of ["files", "search", "files"]) store().toggleMCPServer("long", server);
  const before = store();
  const noConversations = [
    "",
    "null",
    '{"id": "x"}',
    '{"id": "x", "messages": [1]}',
    '{"messages": []}',
    '{"schema": {"tavoShareVersion": 1}, "messages": []}',
    '{"schema": {"tavoShareVersion": 2}, "conversation": {}, "messages": []}',
  ];
  expect(noConversations.filter((text) => store().importConversation(text) !== null)).toEqual([]);
  expect(store()).toBe(before);

  const id = store().importConversation((await store().exportConversation("long")) ?? "") ?? "";
  expect([...store().conversationIndex.keys()]).toEqual(["long", id]);
  expect(store().conversations[id]?.enabledMCPServers).toEqual(["search"]);
  expect((await store().exportConversationForShare(id))?.messages).toHaveLength(60);
});

test("files of more than one request are all imported, and a rating leaves out those that do not fit", async () => {
  const received = Promise.withResolvers<{ conversation: ShareBundle }>();
  const service = createServer(async (request, response) => {
    received.resolve((await json(request)) as never);
    response.end();
  });
  await new Promise<void>((resolve) => service.listen(0, "127.0.0.1", resolve));
  stops.push(() => service.close().closeAllConnections());
  const host = await startHost();
  const { store, listSnapshots } = await openStore(
    host,
    `http://127.0.0.1:${(service.address() as AddressInfo).port}`,
  );
  const data = Buffer.alloc(5 * MIB).toString("base64");
  const files = Array.from({ length: 8 }, (_, number) => [
    number,
    { originalPath: `~/${number}.pdf`, basename: `${number}.pdf`, source: "tool-output", data },
  ]);
  const bundle = {
    schema: { tavoShareVersion: 1 },
    conversation: {},
    messages: turn(1, "Done"),
    attachments: Object.fromEntries(files),
  };
  const id = store().importConversation(JSON.stringify(bundle)) ?? "";
  await expect.poll(() => listSnapshots(id)).toHaveLength(8);

  vi.stubGlobal("localStorage", { getItem: () => "device", setItem() {} });
  const { sendConversationFeedback } = await import(
    "../../frontend/messages/rating/sendConversationFeedback.ts"
  );
  await sendConversationFeedback("positive", id, "a1");
  const { attachments, stats } = (await received.promise).conversation;
  expect(Object.values(attachments).flatMap(({ skipReason }) => skipReason ?? [])).toEqual([
    "budget-exceeded",
  ]);
  expect(stats).toMatchObject({ attachmentCount: 8, embeddedCount: 7 });
});
