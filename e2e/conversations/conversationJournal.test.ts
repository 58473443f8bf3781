import { readdirSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { commitConversationEvents, readAllConversationMessages } from "../../shared/api/conversations.ts";
import type { ConversationJournalEvent } from "../../shared/conversation.ts";
import { TestHost } from "../support/TestHost.ts";

let host: TestHost;
beforeAll(async () => {
  host = await TestHost.start();
});
afterAll(() => host?.dispose());

const upsert = (number: number, content = "报价 ".repeat(100)): ConversationJournalEvent => ({
  eventId: `e${number}`,
  type: "message.upsert",
  message: { id: `${number}`, role: "user", content, timestamp: number },
});

async function storedNumbers(conversationId: string): Promise<number[]> {
  const answer = await host.call(readAllConversationMessages, { conversationId });
  if (!answer.success) throw new Error(answer.error.message);
  return answer.data.messages.map(({ id }) => Number(id));
}

const numbersTo = (end: number) => Array.from({ length: end }, (_, number) => number);

test("a host that is killed again and again keeps every confirmed message, once and in order", async () => {
  const ROUNDS = 6;
  /** How many messages each conversation was promised to keep. */
  const confirmed = new Map([
    ["one", 0],
    ["two", 0],
    ["three", 0],
  ]);

  /** Writes on where the history ends, as a page does: what was not confirmed is sent again. */
  async function write(conversationId: string): Promise<void> {
    for (;;) {
      const next = confirmed.get(conversationId) as number;
      const size = 1 + Math.floor(Math.random() * 40);
      // Now and then one that the system writes in several steps.
      const content = Math.random() < 0.02 ? "x".repeat(1_000_000) : undefined;
      const events = numbersTo(size).map((number) =>
        upsert(next + number, number === 0 ? content : undefined),
      );
      try {
        const answer = await host.call(commitConversationEvents, { conversationId, events });
        expect(answer).toMatchObject({ success: true });
      } catch (error) {
        if (error instanceof TypeError) return;
        throw error;
      }
      confirmed.set(conversationId, next + size);
    }
  }

  for (let round = 0; round < ROUNDS; round++) {
    const writers = [...confirmed.keys()].map(write);
    await delay(20 + Math.random() * 400);
    await host.kill();
    await Promise.all(writers);
    host = await TestHost.start({ home: host.home });
    for (const [conversationId, count] of confirmed) {
      const numbers = await storedNumbers(conversationId);
      expect(numbers.length).toBeGreaterThanOrEqual(count);
      expect(numbers).toEqual(numbersTo(numbers.length));
    }
  }
});

test("two hundred commits at once are all kept, in one conversation and in two hundred", async () => {
  const commits = numbersTo(200).flatMap((number) => [
    { conversationId: "busy", events: [upsert(number)] },
    { conversationId: `quiet-${number}`, events: [upsert(number)] },
  ]);
  const answers = await Promise.all(commits.map((commit) => host.call(commitConversationEvents, commit)));
  expect(answers.filter(({ success }) => !success)).toEqual([]);
  await host.kill();
  host = await TestHost.start({ home: host.home });
  expect((await storedNumbers("busy")).toSorted((a, b) => a - b)).toEqual(numbersTo(200));
  const quiet = await Promise.all(numbersTo(200).map((number) => storedNumbers(`quiet-${number}`)));
  expect(quiet.flat()).toEqual(numbersTo(200));
});

describe("what is refused gets its exact answer and changes nothing", () => {
  const tooLong = "a".repeat(161);
  const sound = upsert(1);
  const wrong = (message: string) => ({ status: 400, code: "INVALID_PARAMS", message });
  const failed = (code: string, message: string) => ({ status: 500, code, message });
  const invalidId = (code: string) => failed(code, "Invalid conversation id");
  const invalidEvent = failed("CONVERSATION_WRITE_ERROR", "Invalid conversation journal event");
  const noEventId = failed("CONVERSATION_WRITE_ERROR", "eventId is required");

  test.each<[request: string, body: unknown, refusal: { status: number; code: string; message: string }]>([
    ["PUT /conversations/index", { entries: [] }, wrong("entries must be an object")],
    ["PUT /conversations/index", {}, wrong("entries must be an object")],
    ["POST /conversations/c/events", {}, wrong("events must be an array")],
    [`POST /conversations/${tooLong}/events`, { events: [sound] }, invalidId("CONVERSATION_WRITE_ERROR")],
    ["POST /conversations/a%2Fb/events", { events: [sound] }, invalidId("CONVERSATION_WRITE_ERROR")],
    ["POST /conversations/index.json/events", { events: [sound] }, invalidId("CONVERSATION_WRITE_ERROR")],
    [
      "POST /conversations/c/events",
      { events: Array(513).fill(sound) },
      failed("CONVERSATION_WRITE_ERROR", "A conversation commit accepts at most 512 events"),
    ],
    ["POST /conversations/c/events", { events: [sound, { ...sound, eventId: "" }] }, noEventId],
    ["POST /conversations/c/events", { events: [sound, null] }, noEventId],
    ["POST /conversations/c/events", { events: [sound, { ...sound, message: { id: 1 } }] }, invalidEvent],
    ["POST /conversations/c/events", { events: [{ eventId: "1", type: "message.delete" }] }, invalidEvent],
    ["POST /conversations/c/events", { events: [{ eventId: "1", type: "other" }] }, invalidEvent],
    ["GET /conversations/c/messages?maxTurns=0", null, wrong("maxTurns must be a positive number")],
    ["GET /conversations/c/messages?maxTurns=abc", null, wrong("maxTurns must be a positive number")],
    [
      "GET /conversations/c/messages?beforeOffset=-1",
      null,
      wrong("beforeOffset must be a non-negative number"),
    ],
    ["GET /conversations/.../messages", null, invalidId("CONVERSATION_READ_ERROR")],
    ["PUT /conversations/c/context", { context: [] }, wrong("context must be an object")],
    ["DELETE /conversations/index.json?workspacePath=/x", null, invalidId("CONVERSATION_DELETE_ERROR")],
    [
      "DELETE /conversations/c?workspacePath=/x&workspacePath=/y",
      null,
      wrong("workspacePath must be a string"),
    ],
    ["POST /conversations/outputs/resolve", { items: {} }, wrong("items must be an array")],
    [
      "POST /conversations/outputs/resolve",
      { items: Array(257).fill({}) },
      failed("CONVERSATION_OUTPUT_RESOLVE_ERROR", "At most 256 output paths can be resolved per request"),
    ],
    ["POST /conversations/outputs/image", { item: {} }, wrong("item.originalPath is required")],
    ["POST /conversations/c/outputs/capture", {}, wrong("items must be an array")],
    [
      "POST /conversations/c/outputs/capture",
      { items: Array(129).fill({}) },
      failed("CONVERSATION_OUTPUT_CAPTURE_ERROR", "At most 128 output files can be captured per request"),
    ],
    [
      "POST /conversations/a%20b/outputs/install-shared",
      { items: {} },
      invalidId("CONVERSATION_OUTPUT_INSTALL_ERROR"),
    ],
    ["POST /conversations/c/attachments/materialize", {}, wrong("images must be an array")],
    [
      "POST /conversations/c/attachments/hydrate",
      { paths: Array(129).fill("a") },
      failed("CONVERSATION_ATTACHMENT_READ_ERROR", "At most 128 images can be hydrated per request"),
    ],
    [
      "POST /conversations/c/attachments/files/materialize",
      { files: Array(65).fill({}) },
      failed("CONVERSATION_FILE_WRITE_ERROR", "At most 64 files can be materialized per request"),
    ],
    [
      "PUT /todos/c",
      { todos: [{ content: "Step" }] },
      { status: 400, code: "TODO_UPDATE_REJECTED", message: "第 1 项状态无效" },
    ],
    [
      "PUT /projects/unknown",
      { name: "Name" },
      { status: 404, code: "NOT_FOUND", message: "Project not found" },
    ],
    ["PUT /projects", { projects: {} }, wrong("projects must be an array")],
  ])("%s", async (request, body, { status, code, message }) => {
    // The customer base is opened and copied by itself, a moment after the start.
    const everything = () =>
      readdirSync(host.home, { recursive: true }).filter((path) => !/^data.leads/.test(String(path)));
    const before = everything();
    const [method, path] = request.split(" ") as [string, string];
    const answer = await host.fetch(path, { method, ...(body !== null && { body: JSON.stringify(body) }) });
    expect(await answer.json()).toMatchObject({ success: false, error: { code, message } });
    expect(answer.status).toBe(status);
    expect(everything()).toEqual(before);
  });
});
