import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ModelServer } from "../../e2e/support/modelServer/ModelServer.ts";
import { streamModel } from "../models/streaming/streamModel.ts";
import type { Model, ModelApi } from "../models/types.ts";
import { createSession } from "./createSession.ts";
import { RecentSessions } from "./RecentSessions.ts";

let folder: string;
let server: ModelServer;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "wire-formats-"));
  server = await ModelServer.start();
});

afterEach(async () => {
  await server.stop();
  await rm(folder, { recursive: true, maxRetries: 5 });
});

test.each<[ModelApi, string]>([
  ["openai-completions", "/v1"],
  ["openai-responses", "/v1"],
  ["anthropic-messages", "/anthropic"],
])("a vendor that speaks %s accepts whatever a session goes through", async (api, path) => {
  const model: Model = {
    id: "m",
    name: "M",
    api,
    provider: "p",
    baseUrl: server.url + path,
    reasoning: true,
    input: ["text", "image"],
    cost: { input: 1, output: 1, cacheRead: 0, cacheWrite: 0 },
    contextWindow: 20_000,
    maxTokens: 4_000,
  };
  const stream: typeof streamModel = (...[used, context, options]) =>
    streamModel(used, context, { ...options, apiKey: "key" });
  const reopen = async () => {
    const store = await new RecentSessions().continueLatest(folder, folder);
    return createSession({ store, model, stream, thinkingLevel: "high", shellPath: undefined });
  };

  const session = await reopen();
  const events: string[] = [];
  session.subscribe((event) => {
    if (event.type === "message_update") events.push(event.assistantMessageEvent.delta);
    if (event.type.startsWith("tool_execution")) events.push(event.type);
  });
  const content = "价格表\n".repeat(20);
  const whole = JSON.stringify({ path: "price.txt", content });
  const pieces = Array.from({ length: 10 }, (_, index) =>
    whole.slice((index * whole.length) / 10, ((index + 1) * whole.length) / 10),
  );
  server.play(
    [{ thinking: "A file" }, "I write ", { toolCall: "write", arguments: pieces }, "it."],
    { status: 503, headers: { "retry-after-ms": "1" } },
    ["Written"],
  );
  await session.prompt("Write the prices");
  expect(events).toEqual([
    "A file",
    "I write ",
    "it.",
    "tool_execution_start",
    "tool_execution_end",
    "Written",
  ]);
  expect(await readFile(join(folder, "price.txt"), "utf8")).toBe(content);

  const unsubscribe = session.subscribe((event) => {
    if (event.type === "message_update") void session.abort();
  });
  server.play([{ thinking: "Hm" }, "Half an", { toolCall: "ls", arguments: {} }, new Promise(() => {})]);
  await session.prompt("This one is stopped");
  unsubscribe();
  server.play(
    { steps: [{ thinking: "Only a thought" }], end: "length" },
    { status: 401 },
    { steps: ["Cut"], end: "cut" },
  );
  for (const text of ["Thoughts alone", "No key", "Cut off \ud83d"]) await session.prompt(text);
  const picture = { type: "image", data: "aGk=", mimeType: "image/png" } as const;
  server.play(["Seen"]);
  await session.prompt("", { images: [picture] });

  server.otherwise = () => ({ steps: ["Go on"], usage: { input: 17_000, output: 1 } });
  await (await reopen()).prompt("Almost full");
  await (await reopen()).prompt("Summarised");
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain("<summary>");
  expect(server.refusals).toEqual([]);
});
