import { expect, test } from "vitest";
import type { ChatMessage, ContentBlock } from "../../../shared/conversation.ts";
import { AgUiMessageMapper, type ConversationMapping } from "./AgUiMessageMapper.ts";

const image = (data: string, filePath?: string): ContentBlock => ({
  type: "image",
  source: { type: "base64", media_type: "image/png", data },
  filePath,
});
const current = { currentUserMessageId: "now", currentUserText: "clean" };
const history = [
  { id: "conversation-context-summary", role: "system", content: "Earlier…", isSystem: true, timestamp: 0 },
  { id: "notice", role: "system", content: "Interrupted", isSystem: true, timestamp: 0 },
  { id: "q", role: "user", content: "text", modelRuntimeContext: "It is Monday", timestamp: 0 },
  { id: "thought", role: "assistant", content: "", thinking: "hm", timestamp: 0 },
  { id: "items", role: "assistant", content: "", responsesReasoningItems: [{ id: "rs" }], timestamp: 0 },
  { id: "a", role: "assistant", content: "said", thinking: "hm", timestamp: 0 },
  {
    id: "now",
    role: "user",
    content: [image("AA", "/a.png"), image(""), image("", "/stored.png"), { type: "text", text: "/pdf" }],
    timestamp: 0,
  },
  { id: "next", role: "assistant", content: "…", isStreaming: true, timestamp: 0 },
] as ChatMessage[];

const map = (options: Partial<ConversationMapping> = {}, messages = history) =>
  new AgUiMessageMapper().mapConversation(messages, { ...current, ...options });
const source = { type: "data", value: "AA", mimeType: "image/png" };

test("a history goes to the host without notices, empty answers and lost images", () => {
  expect(map()).toEqual([
    { id: "conversation-context-summary", role: "system", content: "Earlier…" },
    { id: "q", role: "user", content: expect.stringMatching(/^text\n\n.*It is Monday/s) },
    {
      id: "items",
      role: "assistant",
      content: "",
      encryptedValue: '{"tavo":{"responsesReasoningItems":[{"id":"rs"}]}}',
    },
    { id: "a", role: "assistant", content: "said", encryptedValue: '{"tavo":{"thinking":"hm"}}' },
    {
      id: "now",
      role: "user",
      content: [
        { type: "text", text: "clean" },
        { type: "image", source, metadata: { filePath: "/a.png" } },
        { type: "image", source: { ...source, value: "" }, metadata: { filePath: "/stored.png" } },
      ],
    },
  ]);
});

test.each<[string, Partial<ConversationMapping>, string[]]>([
  ["none", { limit: 0, systemPrompt: "Rules" }, ["system:now", "conversation-context-summary", "now"]],
  ["two", { limit: 2, systemPrompt: " " }, ["conversation-context-summary", "a", "now"]],
  ["more than there are", { limit: 99 }, ["conversation-context-summary", "q", "items", "a", "now"]],
])("of the recent messages %s may be asked for, and the current one always goes along", (_, options, ids) => {
  expect(map(options).map(({ id }) => id)).toEqual(ids);
});

test("an answer cannot be the current turn", () => {
  expect(() => new AgUiMessageMapper().mapCurrentTurn(history[5] as ChatMessage, current)).toThrow();
});
