/*
 * Checks the queue's promises to its subscribers, namely stable lists and one notification per
 * change, and what editing a message to blank text does. Each test gets a new queue, while the
 * `notified` mock is shared and therefore cleared.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { QueuedChatMessageStore } from "./QueuedChatMessageStore.ts";

const image = { id: "i", data: "", mediaType: "image/png" };

let queue: QueuedChatMessageStore;
const notified = vi.fn();
const add = (text: string, conversationId = "a", images = [] as (typeof image)[]) =>
  queue.enqueue({ conversationId, text, images, files: [] });
const waiting = (conversationId = "a") => queue.peek(conversationId).map(({ text }) => text);

beforeEach(() => {
  queue = new QueuedChatMessageStore();
  queue.subscribe(notified);
  notified.mockClear();
});

test("a conversation's list changes its identity with its queue, and with no other", () => {
  const empty = queue.peek("a");
  add("one");
  const list = queue.peek("a");
  add("elsewhere", "b");
  expect(queue.peek("a")).toBe(list);
  const sent = queue.dequeue("a");
  // An emptied queue gives the same shared empty array as one that was never filled.
  expect(queue.peek("a")).toBe(empty);
  add("two");
  if (sent) queue.prepend(sent);
  expect(waiting()).toEqual(["one", "two"]);
  // One call each for "one", "elsewhere", the dequeue, "two" and the prepend; `peek` causes none.
  expect(notified).toHaveBeenCalledTimes(5);
});

test("a message edited to nothing goes, unless it has attachments", () => {
  const [bare, illustrated] = [add("text"), add("text", "a", [image])];
  queue.update("a", bare.id, "  ");
  queue.update("a", illustrated.id, "  ");
  expect(queue.peek("a")).toMatchObject([{ id: illustrated.id, text: "" }]);
});
