/*
 * Checks the way from a stored chat to a model and back. The first group converts histories
 * without a network and compares the content that a model would read, with and without vision and
 * for two kinds of API. The second group runs `RuntimeAIAdapter` against a local model server that
 * plays a script, and looks at both the events and the request body. The server is shared by the
 * calls of that group, so each of them sets its script first.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { ModelServer } from "../../../e2e/support/modelServer/ModelServer.ts";
import type { Script } from "../../../e2e/support/modelServer/script.ts";
import { findRuntimeModel } from "../../../runtime/models/catalogue/modelLookup.ts";
import type { Model } from "../../../runtime/models/types.ts";
import type { ChatAssistantMessage, ChatMessage, ContentBlock } from "../../../shared/conversation.ts";
import type { ChatEvent } from "./chatEvents.ts";
import { normalizeMessages } from "./conversationTurns.ts";
import { type ChatOptions, RuntimeAIAdapter } from "./RuntimeAIAdapter.ts";
import { historyToRuntimeMessages } from "./runtimeMessages.ts";

const user = (content: ChatMessage["content"]): ChatMessage => ({
  id: "u",
  role: "user",
  content,
  timestamp: 1,
});
/**
 * `rest` is spread last and can replace any of the defaults, though the tests use it to add
 * thinking, tool calls or reasoning items.
 */
const answer = (content: string, rest: Partial<ChatAssistantMessage> = {}): ChatMessage => ({
  id: "a",
  role: "assistant",
  content,
  timestamp: 1,
  ...rest,
});
const source = { type: "base64", media_type: "image/png", data: "aGk=" } as const;
const image: ContentBlock = { type: "image", source };
/**
 * The same image as `source`, in the form of the runtime's messages.
 */
const picture = { type: "image", mimeType: "image/png", data: "aGk=" };

describe("a history, as a model reads it", () => {
  // Keeps just the contents, so the expected lists show a tool result as an entry of its own after
  // the answer with the call.
  const contents = (messages: ChatMessage[], supportsVision = false, modelId = "deepseek-chat") =>
    historyToRuntimeMessages(messages, findRuntimeModel(modelId) as Model, supportsVision).map(
      ({ content }) => content,
    );

  test("shows images only to a model that sees them", () => {
    const messages = [
      user([image, image, { type: "text", text: "Look" }]),
      answer("", { toolCallsForContext: [{ name: "shot", input: {}, result: "", resultContent: [image] }] }),
    ] as ChatMessage[];
    // `call_1_0` is the first call of the message at position 1. The empty result stays an empty
    // text because the call did return.
    expect(contents(messages, true)).toEqual([
      [picture, picture, { type: "text", text: "Look" }],
      [{ type: "toolCall", id: "call_1_0", name: "shot", arguments: {} }],
      [{ type: "text", text: "" }, picture],
    ]);
    // Two images give a single notice with their count. The notice for the screenshot starts with
    // a line break, as it is appended to the result, which is empty here.
    expect(contents(messages)).toEqual([
      [
        { type: "text", text: "Look" },
        { type: "text", text: expect.stringContaining("用户上传了2张图片") },
      ],
      [{ type: "toolCall", id: "call_1_0", name: "shot", arguments: {} }],
      [{ type: "text", text: expect.stringMatching(/^\n\[当前模型不支持视觉识别/) }],
    ]);
  });

  test("keeps the last thinking that led to something, and nothing empty", () => {
    // Has no `result`, so the notice about a missing one is expected below.
    const call = { name: "read", input: {} };
    const messages = [
      user(""),
      answer("One", { thinking: "first" }),
      answer("Two", { thinking: "second", toolCallsForContext: [call] }),
      answer(" ", { thinking: "third" }),
    ];
    // The empty question and the blank answer disappear. "third" led to no output, so "second" is
    // the thinking that is kept, and "first" is dropped as older.
    expect(contents(messages)).toEqual([
      [{ type: "text", text: "One" }],
      [
        { type: "thinking", thinking: "second" },
        { type: "text", text: "Two" },
        { type: "toolCall", id: "call_2_0", name: "read", arguments: {} },
      ],
      [{ type: "text", text: "[工具调用未返回结果]" }],
    ]);
    // Without `dropEmptyTurns` the blank answer stays and gets a placeholder as its text.
    expect(normalizeMessages(messages, {}).at(-1)).toMatchObject({ text: "[此轮没有回复内容]" });
  });

  test("gives reasoning items back to the API that made them", () => {
    // The null among the summaries must be skipped, not fail. The second item has no summary of
    // its own.
    const items = [
      { id: "1", summary: [{ text: "a" }, null, { text: "b" }] },
      { id: "2", summary: [] },
    ];
    const messages = [answer("Yes", { thinking: "all", responsesReasoningItems: items })];
    // "a" and "b" are joined by an empty line. The item without a summary takes the message's
    // thinking, and each signature holds its item as JSON, ready to be sent back.
    expect(contents(messages, false, "gpt-5")).toEqual([
      [
        { type: "thinking", thinking: "a\n\nb", thinkingSignature: JSON.stringify(items[0]) },
        { type: "thinking", thinking: "all", thinkingSignature: JSON.stringify(items[1]) },
        { type: "text", text: "Yes" },
      ],
    ]);
    // For a model of another API the items are left out and the thinking goes without a signature.
    expect(contents(messages)).toEqual([
      [
        { type: "thinking", thinking: "all" },
        { type: "text", text: "Yes" },
      ],
    ]);
  });
});

describe("a call", () => {
  let server: ModelServer;
  beforeAll(async () => {
    server = await ModelServer.start();
  });
  afterAll(() => server.stop());

  // Plays one script and returns the events with the body of the latest request. The options are
  // spread last, so a test can replace defaults such as the limit of one token.
  async function chat(
    script: Script,
    apiFormat: "openai-compatible" | "openai-responses",
    options: Partial<ChatOptions> = {},
  ) {
    server.play(script);
    const events: ChatEvent[] = [];
    const adapter = new RuntimeAIAdapter({ id: "mine", name: "Mine", apiFormat });
    await adapter.chat(
      [user("Hi")],
      { model: "m", apiKey: "sk-123", baseUrl: server.url, maxTokens: 1, temperature: 0, ...options },
      (event) => events.push(event),
    );
    return { events, body: server.requests.at(-1)?.body };
  }

  test("tells what the model does, and asks for what the caller wants", async () => {
    const steps = [{ thinking: "Hm" }, "Yes", { toolCall: "read", id: "c", arguments: { path: "x" } }];
    const tools = [{ name: "read", description: "Reads", parameters: { type: "object" } }];
    // The limit of 9 replaces the helper's 1, which shows that the caller's number reaches the
    // body.
    const options = { topP: 0.5, stopSequences: ["END"], tools, toolChoice: { name: "read" }, maxTokens: 9 };
    const { events, body } = await chat(steps, "openai-compatible", options);
    // The usage event comes from the final stream event and therefore follows the tool call.
    expect(events).toMatchObject([
      { type: "thinking", thinking: "Hm" },
      { type: "text", text: "Yes" },
      { type: "tool_use", id: "c", name: "read", input: { path: "x" } },
      { type: "usage", usage: { totalTokens: 15 } },
      {
        type: "done",
        stopReason: "toolUse",
        termination: {
          protocol: "openai-chat-completions",
          signal: "finish_reason",
          finishReason: "toolUse",
        },
      },
    ]);
    // The temperature of 0 must be sent although it is falsy.
    expect(body).toMatchObject({
      max_tokens: 9,
      temperature: 0,
      top_p: 0.5,
      stop: ["END"],
      tool_choice: { type: "function", function: { name: "read" } },
    });
  });

  test("tests a connection in words that the Responses API takes", async () => {
    const { events, body } = await chat([{ thinking: "Hm" }, "Yes"], "openai-responses");
    // The helper asks for 1 token, but the body has 16: the limit is raised for this API.
    expect(body).toMatchObject({ max_output_tokens: 16 });
    // The reasoning item comes after the text, since it is read from the finished message and not
    // from the thinking as it streams.
    expect(events).toMatchObject([
      { type: "thinking" },
      { type: "text" },
      { type: "response_reasoning_item", item: { type: "reasoning" } },
      { type: "usage" },
      { type: "done", termination: { protocol: "openai-responses", signal: "response_completed" } },
    ]);
  });

  // In the first case the server's message repeats the key, and the error must show "***" instead.
  // In the second the stream ends without its closing event, which counts as a network error that
  // can be retried.
  test.each<[string, Script, object]>([
    [
      "a refused key",
      { status: 401, message: "No sk-123" },
      { code: "unknown", statusCode: 401, message: "401 No ***" },
    ],
    [
      "a stream that just stops",
      { steps: ["Half"], end: "unfinished" },
      { code: "network_error", retryable: true, failure: { code: "models.unfinishedAnswer" } },
    ],
  ])("fails with an error of its own after %s", async (_, script, expected) => {
    await expect(chat(script, "openai-responses")).rejects.toMatchObject({ name: "LLMError", ...expected });
  });

  test("can be stopped", async () => {
    // The promise does not settle, so nothing but the signal can end this call. That it fires by a
    // timer makes no difference: `chat` looks at whether it is aborted, not why.
    const stopped = chat(["Half", new Promise(() => {})], "openai-compatible", {
      signal: AbortSignal.timeout(50),
    });
    await expect(stopped).rejects.toMatchObject({ code: "cancelled", message: "模型调用已取消" });
  });
});
