import { expect, test } from "vitest";
import { ConversationIndexPersistence } from "./ConversationIndexPersistence.ts";

function storageWith(value: unknown) {
  const values = new Map([["tavo-chat", JSON.stringify(value)]]);
  return {
    getItem: (name: string) => values.get(name) ?? null,
    setItem: (name: string, text: string) => void values.set(name, text),
    removeItem: (name: string) => void values.delete(name),
    value: () => JSON.parse(values.get("tavo-chat") ?? "null"),
  };
}

const noneUnsent = new Set<string>();

const conversation = (id: string) => ({
  id,
  title: `Title of ${id}`,
  createdAt: 1,
  updatedAt: 2,
  workspacePath: null,
  executionMode: { kind: "expert", expertName: "Anna" },
  messages: [{ id: "m", role: "user", content: "hello", timestamp: 1 }],
});

test("whole conversations of an old version stay stored until the host has them", () => {
  const storage = storageWith({
    state: { conversations: { a: conversation("a"), b: conversation("b") } },
    version: 3,
  });
  const persistence = new ConversationIndexPersistence(storage, noneUnsent);
  const { index, legacyConversations } = persistence.load();
  expect(legacyConversations.map(({ id }) => id)).toEqual(["a", "b"]);
  expect(index.get("a")).toMatchObject({
    title: "Title of a",
    messageCount: 1,
    executionMode: { kind: "expert", expertId: "Anna" },
  });

  persistence.save(index);
  persistence.forget(["a"]);
  const next = new ConversationIndexPersistence(storage, noneUnsent).load();
  expect(Object.fromEntries(next.index)).toMatchObject({
    a: { title: "Title of a" },
    b: { title: "Title of b" },
  });
  expect(next.legacyConversations).toMatchObject([{ id: "b", messages: [{ content: "hello" }] }]);

  persistence.forget(["b"]);
  expect(storage.value()).toMatchObject({
    version: 5,
    state: { conversationIndex: { a: { messageCount: 1 } } },
  });
  expect(storage.value().state).not.toHaveProperty("conversations");
});

test.each([
  ["version 4 without an index", { state: {}, version: 4 }],
  ["text that is no record", "damaged"],
  ["nothing", null],
])("%s reads as an empty index", (_, value) => {
  expect(new ConversationIndexPersistence(storageWith(value), noneUnsent).load()).toEqual({
    index: new Map(),
    legacyConversations: [],
  });
});
