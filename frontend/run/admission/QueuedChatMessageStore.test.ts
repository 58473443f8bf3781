import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { QueuedChatMessageStore } from "./QueuedChatMessageStore.ts";

const MINUTE = 60_000;
const image = { id: "i", data: "", mediaType: "image/png" };

let queue: QueuedChatMessageStore;
const notified = vi.fn();
const add = (text: string, conversationId = "a", images = [] as (typeof image)[]) =>
  queue.enqueue({ conversationId, text, images, files: [] });
const waiting = (conversationId = "a") => queue.peek(conversationId).map(({ text }) => text);

beforeEach(() => {
  vi.useFakeTimers();
  queue = new QueuedChatMessageStore();
  queue.subscribe(notified);
  notified.mockClear();
});
afterEach(() => vi.useRealTimers());

test("a conversation's list changes its identity with its queue, and with no other", () => {
  const empty = queue.peek("a");
  add("one");
  const list = queue.peek("a");
  add("elsewhere", "b");
  expect(queue.peek("a")).toBe(list);
  const sent = queue.dequeue("a");
  expect(queue.peek("a")).toBe(empty);
  add("two");
  if (sent) queue.prepend(sent);
  expect(waiting()).toEqual(["one", "two"]);
  expect(notified).toHaveBeenCalledTimes(5);
});

test("a message edited to nothing goes, unless it has attachments", () => {
  const [bare, illustrated] = [add("text"), add("text", "a", [image])];
  queue.update("a", bare.id, "  ");
  queue.update("a", illustrated.id, "  ");
  expect(queue.peek("a")).toMatchObject([{ id: illustrated.id, text: "" }]);
});

test("an echo finds the oldest steered message with its text, once", () => {
  for (const id of [add("go"), add("go")].map((message) => message.id))
    queue.commitSteering("a", id, `shown ${id}`);
  const [first, second, none] = [1, 2, 3].map(() => queue.completeSteering("a", " go\n"));
  expect([first?.optimisticMessageId, second?.optimisticMessageId]).toEqual([
    `shown ${first?.id}`,
    `shown ${second?.id}`,
  ]);
  expect(first?.id).not.toBe(second?.id);
  expect(none).toBeUndefined();
});

test("an echo that is faster than the host's answer takes the message out of the queue", () => {
  const { id } = add("go");
  queue.markSteering("a", id, true);
  expect(queue.completeSteering("a", "go")).toMatchObject({ id });
  expect(waiting()).toEqual([]);
  expect(queue.commitSteering("a", id, "shown")).toBeUndefined();
});

test("receipts fade after ten minutes, and the oldest of more than 64 are dropped", () => {
  const late = add("late");
  vi.advanceTimersByTime(11 * MINUTE);
  queue.commitSteering("a", late.id, "shown");
  expect(queue.completeSteering("a", "late")).toBeUndefined();
  for (let number = 0; number < 65; number++) queue.commitSteering("a", add(`${number}`).id, "shown");
  expect(["0", "1", "64"].map((text) => queue.completeSteering("a", text)?.text)).toEqual([
    undefined,
    "1",
    "64",
  ]);
});
