/*
 * Checks both directions of a run's translation: a run input becomes a request, agent events
 * become protocol events, and the last message of a turn becomes the record and the texts that
 * people read about its end. The input builder and sample events at module level are shared, and
 * each test makes its own mapper, adapter or recorder, so no state passes between tests. Expected
 * objects mostly name only the fields that matter; further fields do not fail a test.
 */
import { type Event, EventType, type RunAgentInput } from "@ag-ui/core";
import { expect, test } from "vitest";
import type { AssistantMessage } from "../../../runtime/models/types.ts";
import { Failure, reportOf } from "../../../shared/failures/Failure.ts";
import type { BackendChatEvent } from "../contract/BackendChatEvent.ts";
import { AgUiRunRequestMapper } from "./AgUiRunRequestMapper.ts";
import { explainRunFailure } from "./explainRunFailure.ts";
import { RunTerminationRecorder } from "./RunTerminationRecorder.ts";
import { resolveSessionCompletion } from "./resolveSessionCompletion.ts";
import { TavoAgUiEventAdapter } from "./TavoAgUiEventAdapter.ts";

/**
 * Enough for the mapper to get past its configuration checks. Cases spread it and override one
 * part, so that only the intended complaint can surface.
 */
const tavo = { assistantMessageId: "a", model: "m", provider: { id: "p" } };
const question = { id: "u", role: "user", content: "Hi" } as const;

/**
 * The configuration is typed loosely so that incomplete ones can be passed too. It lands unchanged
 * under forwardedProps.tavo, the path that the refusals quote.
 */
function inputOf(configuration: object, messages: RunAgentInput["messages"] = [question]): RunAgentInput {
  return {
    threadId: "c",
    runId: "r",
    messages,
    tools: [],
    context: [],
    forwardedProps: { tavo: configuration },
  };
}

// In the last case the instructions are a single space: blank text must count as missing, not as
// instructions.
test.each([
  ["no configuration", inputOf({}), "forwardedProps.tavo is incomplete"],
  ["no provider", inputOf({ ...tavo, provider: {} }), "forwardedProps.tavo.provider.id is required"],
  ["no question", inputOf(tavo, []), "RunAgentInput.messages must contain a user message"],
  [
    "an expert without instructions",
    inputOf({
      ...tavo,
      executionMode: { kind: "expert", expertId: " ", expertName: "Ann" },
      agents: [{ name: "Ann", systemPrompt: " " }],
    }),
    "forwardedProps.tavo bound expert is missing its systemPrompt: Ann",
  ],
])("a run input with %s is refused", (_, input, message) => {
  expect(() => new AgUiRunRequestMapper().map(input)).toThrow(message);
});

// Four things must go: the blank answer a1, whose encryptedValue cannot be parsed, the number 1
// among the reasoning items, the picture given by URL, and the flag "yes", which is not the
// boolean true. The answer a2 has no content either, but stays because of its reasoning.
test("a request keeps what was said, with its images and reasoning, and drops the rest", () => {
  const items = [{ type: "reasoning", id: "rs_1" }];
  const request = new AgUiRunRequestMapper().map(
    inputOf({ ...tavo, autoTitlePending: "yes" }, [
      { id: "s", role: "system", content: "Answer from the passages." },
      { id: "a1", role: "assistant", content: " ", encryptedValue: "no JSON" },
      {
        id: "a2",
        role: "assistant",
        encryptedValue: JSON.stringify({ tavo: { thinking: "Hm", responsesReasoningItems: [1, ...items] } }),
      },
      {
        id: "u",
        role: "user",
        content: [
          { type: "text", text: "Look " },
          {
            type: "image",
            source: { type: "data", value: "AA==", mimeType: "" },
            metadata: { filePath: "/i.png" },
          },
          { type: "image", source: { type: "url", value: "https://example.com/i.png" } },
          { type: "text", text: "here" },
        ],
      },
    ]),
  );
  // The picture arrives with an empty mimeType, yet must leave with a usable media type.
  const source = { type: "base64", media_type: "image/png", data: "AA==" };
  // Arrays must match in length here, so two history entries and three content parts also prove
  // that nothing else was kept.
  expect(request).toMatchObject({
    message: "Look here",
    autoTitlePending: false,
    systemInstructions: "Answer from the passages.",
    history: [
      { id: "a2", content: "", thinking: "Hm", responsesReasoningItems: items },
      {
        id: "u",
        content: [
          { type: "text", text: "Look " },
          { type: "image", source, filePath: "/i.png" },
          { type: "text", text: "here" },
        ],
      },
    ],
  });
});

/**
 * The messageId equals the answer id given to the adapters below, and the loopId equals the runId
 * of the input.
 */
const run = { conversationId: "c", messageId: "a", loopId: "r" };
const text: BackendChatEvent = { ...run, type: "text_delta", delta: "x" };
const thinking: BackendChatEvent = { ...run, type: "reasoning_delta", delta: "x" };
const start: BackendChatEvent = {
  ...run,
  type: "tool_start",
  callId: "t",
  name: "ls",
  input: {},
  startedAt: 1,
};
const end: BackendChatEvent = {
  ...run,
  type: "tool_end",
  callId: "t",
  name: "ls",
  result: "",
  isError: false,
  endedAt: 2,
};

/** The segments and calls as they open and close. */
function bracketsOf(events: Event[]): string[] {
  // Content events are left out because they depend on the deltas, not on where segments begin and
  // end.
  const inside: EventType[] = [EventType.TEXT_MESSAGE_CONTENT, EventType.REASONING_MESSAGE_CONTENT];
  return events.flatMap((event) => {
    if (inside.includes(event.type)) return [];
    // The toolCallId comes first because a tool result event carries a messageId as well. Events
    // with neither id, such as RUN_FINISHED, are listed by type alone.
    const id = "toolCallId" in event ? event.toolCallId : "messageId" in event ? event.messageId : "";
    return `${event.type} ${id}`.trim();
  });
}

test("text after thinking is a segment of its own; a call before the first text belongs to the answer", () => {
  const adapter = new TavoAgUiEventAdapter(inputOf(tavo), "a");
  // Thinking closes text segment a and takes number 1; the call closes the thinking; the last text
  // takes number 2, so both kinds share one count. That segment stays open, as nothing finishes
  // the run here.
  const events = [text, thinking, start, end, text].flatMap((event) => adapter.toProtocolEvents(event));
  expect(bracketsOf(events)).toEqual([
    "TEXT_MESSAGE_START a",
    "TEXT_MESSAGE_END a",
    "REASONING_START a:reasoning:1",
    "REASONING_MESSAGE_START a:reasoning:1",
    "REASONING_MESSAGE_END a:reasoning:1",
    "REASONING_END a:reasoning:1",
    "TOOL_CALL_START t",
    "TOOL_CALL_ARGS t",
    "TOOL_CALL_END t",
    "TOOL_CALL_RESULT t",
    "TEXT_MESSAGE_START a:segment:2",
  ]);
  // The parent is still a, although that message's text segment was closed before the call began.
  expect(events.find((event) => event.type === "TOOL_CALL_START")).toMatchObject({ parentMessageId: "a" });
});

test("an interrupt hands over all messages, and leaves no call open", () => {
  const interrupt = {
    id: "i",
    reason: "tool_call",
    message: "May I?",
    toolCallId: "p",
    responseSchema: {},
    expiresAt: "",
    metadata: { toolName: "ls", input: {} },
  } as const;
  const first = new TavoAgUiEventAdapter(inputOf(tavo), "a");
  // Neither the call t nor the text gets an end of its own, so the interrupt has to close both
  // before it announces p.
  for (const event of [start, text]) first.toProtocolEvents(event);
  const ending = first.finishWithInterrupt(interrupt);
  expect(bracketsOf(ending)).toEqual([
    "TEXT_MESSAGE_END a",
    "TOOL_CALL_END t",
    "TOOL_CALL_START p",
    "TOOL_CALL_END p",
    "MESSAGES_SNAPSHOT",
    "STATE_SNAPSHOT",
    "RUN_FINISHED",
  ]);
  // Index 4 is the messages snapshot, after two closings and the two events of p. The answer lists
  // t alone: the call awaiting permission is not part of it.
  expect(ending[4]).toMatchObject({
    messages: [question, { id: "a", content: "x", toolCalls: [{ id: "t" }] }],
  });
});

// A bare 404 suggests a wrong address, while a bare 502 does not and stays as it is. A page with
// 503 shrinks to the status and its standard phrase. Words that differ from the standard phrase
// pass unchanged; the anchors prove that nothing is added.
test.each([
  ["404 Not Found", /返回 404。请检查服务商的 Base URL/],
  ["502 Bad Gateway", /^502 Bad Gateway$/],
  ["503 <html><title>Busy</title></html>", /^503 Service Unavailable$/],
  ["502 The model is loading", /^502 The model is loading$/],
])("of the failure '%s' the user reads %s", (failure, explanation) => {
  expect(explainRunFailure(failure).message).toMatch(explanation);
});

test("the user is told where to pay: at the vendor, or here for the hosted models", () => {
  const failure = reportOf(new Failure("models.insufficientBalance"));
  const failed = {
    role: "assistant",
    content: [],
    stopReason: "error",
    errorMessage: "400 Arrearage",
    failure,
  };
  // Only the provider differs between the two calls, so it alone decides the code. The cast is
  // needed because the message has just a few of its fields.
  const codeAt = (provider: string) =>
    resolveSessionCompletion([{ ...failed, provider } as unknown as AssistantMessage]).record.failure?.code;
  expect(codeAt("deepseek")).toBe("models.insufficientBalance");
  expect(codeAt("tavo-enterprise")).toBe("models.hostedBalanceUsedUp");
});

test("clients read the vendor's own words, and the window also gets what they mean", () => {
  const errorMessage = "401 Your key ends in 88";
  const failure = reportOf(new Failure("models.invalidKey", { reason: "Your key ends in 88" }));
  const failed = { role: "assistant", content: [], stopReason: "error", errorMessage, failure };
  const end = resolveSessionCompletion([failed as unknown as AssistantMessage]);
  // This code is not one whose own message clients get, so the raw detail is explained afresh,
  // without the report, and comes out unchanged.
  expect(end.failure?.message).toBe(errorMessage);
  expect(end.record.failure?.code).toBe("models.invalidKey");
});

test.each([
  [
    { stopReason: "stop", responseId: " " },
    { reason: "model_stop", source: "model", finishReason: "stop" },
  ],
  [{ stopReason: "toolUse" }, { reason: "tool_calls" }],
  [{ stopReason: "length" }, { reason: "max_output_tokens" }],
  [{ stopReason: "Aborted" }, { reason: "user_stop", source: "user" }],
  [
    { stopReason: "error", errorMessage: "socket hang up" },
    { reason: "network_error", detail: "socket hang up" },
  ],
  [
    { stopReason: "error", errorMessage: "Invalid key" },
    { reason: "error", detail: "Invalid key" },
  ],
  [undefined, { reason: "unknown", source: "runtime" }],
])("a last message %o is recorded as %o", (finalMessage, record) => {
  // The flag is false throughout, so "Aborted" must be recognised from the message itself,
  // whatever its capitals.
  const recorded = new RunTerminationRecorder().fromRuntimeResult({ finalMessage }, { aborted: false });
  expect(recorded).toMatchObject(record);
  // Matters for the first case, where a blank responseId must be left out, not recorded.
  expect(recorded).not.toHaveProperty("responseId");
});
