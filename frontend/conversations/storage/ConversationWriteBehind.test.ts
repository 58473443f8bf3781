import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ConversationJournalEvent } from "../../../shared/conversation.ts";
import { ApiError } from "../../shell/api/localApi.ts";
import { ConversationWriteBehind } from "./ConversationWriteBehind.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** Stores events as the host does: a whole batch or nothing, and each event id once. */
class Journal {
  messages = new Map<string, string>();
  batches: string[][] = [];
  /** What happens to the next commits: the answer gets lost after the host has stored them, or before. */
  trouble: ("lost answer" | "unreachable")[] = [];
  #eventIds = new Set<string>();

  commit = async (events: ConversationJournalEvent[]): Promise<void> => {
    const trouble = this.trouble.shift();
    if (trouble === "unreachable") throw new TypeError("Failed to fetch");
    const eventIndex = events.findIndex((event) => event.eventId === "bad");
    if (eventIndex !== -1) throw new ApiError("CONVERSATION_WRITE_ERROR", "Invalid event", { eventIndex });
    this.batches.push(events.map(describeEvent));
    for (const event of events) this.#apply(event);
    if (trouble === "lost answer") throw new TypeError("Failed to fetch");
  };

  #apply(event: ConversationJournalEvent): void {
    if (this.#eventIds.has(event.eventId)) return;
    this.#eventIds.add(event.eventId);
    if (event.type === "message.upsert") this.messages.set(event.message.id, String(event.message.content));
    if (event.type === "message.delete") this.messages.delete(event.messageId);
  }
}

function describeEvent(event: ConversationJournalEvent): string {
  return event.type === "message.upsert" ? `${event.message.id}=${event.message.content}` : event.type;
}

function start() {
  const journal = new Journal();
  const refused: string[] = [];
  const writer = new ConversationWriteBehind({
    commit: journal.commit,
    onRefused: (event) => refused.push(event.eventId),
    onFailed: () => {},
    onSettled: () => {},
  });
  let events = 0;
  return {
    journal,
    refused,
    writer,
    upsert: (id: string, content: string, eventId = `event-${++events}`) =>
      writer.enqueue({
        eventId,
        type: "message.upsert",
        message: { id, role: "user", content, timestamp: 1 },
      }),
    remove: (messageId: string) =>
      writer.enqueue({ eventId: `event-${++events}`, type: "message.delete", messageId }),
  };
}

test("a message that changes often is sent once, but never across a delete", async () => {
  const { journal, upsert, remove } = start();
  upsert("a", "1");
  upsert("b", "1");
  upsert("a", "2");
  remove("b");
  upsert("a", "3");
  await vi.advanceTimersByTimeAsync(200);
  expect(journal.batches).toEqual([["a=2", "b=1", "message.delete", "a=3"]]);
});

describe("a commit that fails is repeated without waiting for the next message", () => {
  test.each(["lost answer", "unreachable"] as const)("%s", async (trouble) => {
    const { journal, upsert } = start();
    journal.trouble = [trouble, trouble];
    upsert("a", "the beginning");
    await vi.advanceTimersByTimeAsync(200);
    // Changed after the host has perhaps stored the older text.
    upsert("a", "the beginning and the end");
    upsert("b", "next");
    await vi.advanceTimersByTimeAsync(5_000);
    expect([...journal.messages]).toEqual([
      ["a", "the beginning and the end"],
      ["b", "next"],
    ]);
  });
});

test("an event that the host can never store does not hold up the others", async () => {
  const { journal, refused, writer, upsert } = start();
  upsert("a", "1");
  upsert("b", "1", "bad");
  upsert("c", "1");
  expect(await writer.flush()).toBe(false);
  expect([...journal.messages.keys()]).toEqual(["a", "c"]);
  expect(refused).toEqual(["bad"]);
  expect(await writer.flush()).toBe(true);
});

test("requests stay within what the host takes", async () => {
  const { journal, writer, upsert } = start();
  for (let number = 0; number < 1300; number++) upsert(`small ${number}`, "");
  await writer.flush();
  expect(journal.batches.map((batch) => batch.length)).toEqual([512, 512, 276]);

  journal.batches = [];
  for (let number = 0; number < 5; number++) upsert(`large ${number}`, "x".repeat(3_000_000));
  await writer.flush();
  expect(journal.batches.map((batch) => batch.length)).toEqual([2, 2, 1]);
});

test("a flush waits for what is on its way, and fails while the host is away", async () => {
  const { journal, writer, upsert } = start();
  journal.trouble = ["unreachable"];
  upsert("a", "1");
  await expect(writer.flush()).rejects.toThrow("Failed to fetch");
  await writer.flush();
  expect([...journal.messages.keys()]).toEqual(["a"]);
});

test("nothing is sent any more once the writer was told to forget it", async () => {
  const { journal, writer, upsert } = start();
  journal.trouble = ["unreachable"];
  upsert("a", "1");
  await vi.advanceTimersByTimeAsync(200);
  upsert("b", "1");
  await writer.discard();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(journal.messages.size).toBe(0);
});
