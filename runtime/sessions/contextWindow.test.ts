/*
 * Checks how a session keeps its requests within the model's context window, by prompting a
 * scripted model and then looking at the requests that reached it. Tests queue answers with `play`
 * or replace `otherwise`, which answers when nothing is queued. The shared `model` is made anew
 * before each test, so counts of requests start from zero. A request that leaves `tools` out is
 * taken for one that asks for a summary.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { ScriptedModel } from "../../e2e/support/ScriptedModel.ts";
import type { SessionEvent } from "../loop/SessionEvent.ts";
import { type Tool, textResult } from "../loop/Tool.ts";
import { EMPTY_USAGE, LLMError, type ModelContext } from "../models/types.ts";
import type { AgentSession } from "./AgentSession.ts";
import { createSession, type SessionOptions } from "./createSession.ts";
import { SessionStore } from "./SessionStore.ts";

const WINDOW = 12_000;

let model: ScriptedModel;

beforeEach(() => {
  model = new ScriptedModel();
  model.model.contextWindow = WINDOW;
  model.otherwise = (context) => ({
    steps: [isSummary(context) ? "SUMMARY" : "Fine"],
    usage: { ...EMPTY_USAGE, input: sizeOf(context), output: 10, totalTokens: sizeOf(context) + 10 },
  });
});

function open(options: Partial<SessionOptions> = {}): Promise<AgentSession> {
  const store = SessionStore.inMemory("/tmp");
  return createSession({ store, model: model.model, stream: model.stream, shellPath: undefined, ...options });
}

function isSummary({ tools }: ModelContext): boolean {
  return tools === undefined;
}

/** Counted by the provider: a little more than we would guess. */
function sizeOf({ systemPrompt, messages, tools }: ModelContext): number {
  // 3,800 characters of JSON make 1,000 tokens. Tools that are left out become `null` in the
  // array, so requests for a summary can be measured in the same way.
  return Math.ceil(
    JSON.stringify([systemPrompt, messages.map(({ content }) => content), tools]).length / 3.8,
  );
}

function summaries(): number {
  return model.requests.filter(isSummary).length;
}

test("a full context is summarised, and the work goes on", async () => {
  const session = await open();
  const events: SessionEvent[] = [];
  session.subscribe((event) => events.push(event));
  // Each question has about 4,000 characters, or some 1,050 tokens by `sizeOf`. Twelve of them
  // make about 12,600, so the questions alone outgrow the window of 12,000.
  for (let turn = 1; turn <= 12; turn++) await session.prompt(`Question ${turn} ${"word ".repeat(800)}`);
  expect(summaries()).toBeGreaterThan(0);
  expect(summaries()).toBeLessThan(5);
  for (const request of model.requests) {
    expect(sizeOf(request) + (request.options.maxTokens ?? 0)).toBeLessThanOrEqual(WINDOW);
  }
  const [first, ...others] = model.requests.at(-1)?.messages ?? [];
  expect(JSON.stringify(first)).toContain("SUMMARY");
  expect(JSON.stringify(others.at(-1))).toContain("Question 12");
  expect(
    events.filter((event) => event.type === "message_start" && event.message.role === "user"),
  ).toHaveLength(12);
  // The program still sees the whole conversation.
  expect(session.messages).toHaveLength(24);
  // Each scripted answer reports 10 output tokens, summaries included, so the session's total has
  // to count both kinds of request.
  expect(session.getSessionStats().tokens.output).toBe(10 * model.requests.length);
});

test("a model that gives no summary does not end the conversation", async () => {
  const session = await open();
  model.otherwise = (context) => (isSummary(context) ? [] : ["Fine"]);
  for (let turn = 1; turn <= 4; turn++) await session.prompt(`Question ${turn} ${"word ".repeat(2_000)}`);
  expect(summaries()).toBeGreaterThan(0);
  expect(session.messages.at(-1)).toMatchObject({ stopReason: "stop" });
  expect(JSON.stringify(model.requests.at(-1)?.messages[0])).toContain("Question 1");
});

test("a full context always leaves room for an answer", async () => {
  model.model.contextWindow = 1_000_000;
  const session = await open();
  const nearlyFull = { ...EMPTY_USAGE, totalTokens: 985_000 };
  model.play({ steps: ["First"], usage: nearlyFull });
  await session.prompt("One");
  await session.prompt("Two");
  expect(model.requests.at(-1)?.options.maxTokens).toBe(model.model.maxTokens);
});

test("one long piece of work is summarised on its way, with the user's words kept", async () => {
  const search: Tool = {
    name: "search",
    description: "Searches",
    parameters: { type: "object" },
    reach: () => ({}),
    // 9,000 characters, about 2,370 tokens, for each call: ten results come to nearly twice the
    // window within a single prompt.
    execute: async () => textResult("found ".repeat(1_500)),
  };
  const session = await open({ customTools: [search] });
  let steps = 0;
  model.otherwise = (context) => {
    if (isSummary(context)) return ["SUMMARY"];
    return steps++ < 10 ? [{ toolCall: "search" }] : ["Found them"];
  };
  await session.prompt("Find ten suppliers of RED kettles");
  expect(session.messages.at(-1)).toMatchObject({ stopReason: "stop" });
  for (const request of model.requests) {
    expect(sizeOf(request)).toBeLessThan(WINDOW);
    // `modelMessages` joins the summary and the prompt, both user messages, into one. So the first
    // message can hold the summary and the user's own words at once.
    if (!isSummary(request)) expect(JSON.stringify(request.messages[0])).toContain("RED kettles");
  }
  expect(JSON.stringify(model.requests.at(-1)?.messages[0])).toContain("SUMMARY");
});

test("two long results of one answer are shortened, and the model has read both", async () => {
  const page = (name: string): Tool => ({
    name,
    description: "Reads a page",
    parameters: { type: "object" },
    reach: () => ({}),
    // 40,000 characters make over 10,500 tokens, so one page nearly fills the window and both
    // together cannot fit unshortened.
    execute: async () => textResult(`${name} begins ${"价格".repeat(20_000)} ends`),
  });
  const session = await open({ customTools: [page("one"), page("two")] });
  model.otherwise = ({ messages, tools }) => {
    if (!tools) return ["SUMMARY"];
    const text = JSON.stringify(messages);
    const isRead = ["one begins", "two begins"].every((beginning) => text.includes(beginning));
    // The limit of five ends the loop if a page never reaches the model; the test then fails at
    // the count of requests instead of running on.
    return isRead || model.requests.length > 5 ? ["Read"] : [{ toolCall: "one" }, { toolCall: "two" }];
  };
  await session.prompt(`Read both pages ${"word ".repeat(3_500)}`);
  expect(model.requests).toHaveLength(2);
  expect(sizeOf(model.requests.at(-1) as ModelContext)).toBeLessThan(WINDOW);
});

// The first list has 900 lines of 29 characters, 26,100 in all. The second has only 1,740, but two
// prompts of 20,000 characters follow it, one for each character of "12", and lead to a summary.
test.each([
  ["did not fit", 900, ""],
  ["has been summed up since", 60, "word ".repeat(4_000)],
])("a list that %s has to be read before it is written over", async (_, lines, meanwhile) => {
  const folder = await mkdtemp(join(tmpdir(), "context-window-"));
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 5 }));
  const path = join(folder, "prices.txt");
  const prices = "HG-2001 solar lamp, 4.10 USD\n".repeat(lines);
  await writeFile(path, prices);
  const session = await open({ store: SessionStore.inMemory(folder) });
  model.play([{ toolCall: "read", arguments: { path } }], ["Read"]);
  await session.prompt(`Read ${path}`);
  if (meanwhile) for (const _ of "12") await session.prompt(meanwhile);
  expect(summaries()).toBe(meanwhile ? 1 : 0);
  model.play([{ toolCall: "write", arguments: { path, content: "HG-2001 solar lamp, 4.50 USD" } }]);
  await session.prompt("At least 4.50 for each");
  // `createSession` gives the tools only the recent remembered messages, so a reading that was cut
  // or summed up cannot vouch for the file, and the write must leave it as it was.
  expect(await readFile(path, "utf8")).toBe(prices);
});

test("a request that the provider finds too long is shortened and sent again, once", async () => {
  const session = await open();
  await session.prompt(`Old ${"word ".repeat(500)}`);
  await session.prompt("Newer");
  const tooLong = new LLMError("Prompt exceeds max length", { code: "unknown", statusCode: 400 });
  model.play([tooLong]);
  await session.prompt("Newest");
  expect(session.messages.at(-1)).toMatchObject({ stopReason: "stop" });
  expect(session.messages).toHaveLength(6);
  expect(summaries()).toBeGreaterThan(0);

  model.otherwise = (context) => (isSummary(context) ? ["SUMMARY"] : [tooLong]);
  // Emptied so that only the last prompt's requests are counted below: the first attempt and one
  // repetition.
  model.requests.length = 0;
  await session.prompt("Hopeless");
  expect(session.messages.at(-1)).toMatchObject({ stopReason: "error", errorMessage: tooLong.message });
  expect(model.requests.filter((request) => !isSummary(request))).toHaveLength(2);
});

test("where the provider names its window, a shorter answer may be all that it takes", async () => {
  const session = await open();
  const window = WINDOW / 2;
  const message = `'max_tokens' is too large. This model's maximum context length is ${window} tokens`;
  // The session still reckons with 12,000 tokens, so its first request asks for more than the
  // 6,000 named here. As "Hi" is short, lowering `maxTokens` is enough and nothing has to be
  // summed up.
  model.play([new LLMError(message, { code: "unknown", statusCode: 400 })]);
  await session.prompt("Hi");
  expect(session.messages.at(-1)).toMatchObject({ stopReason: "stop" });
  const [first, second] = model.requests.map(({ options }) => options.maxTokens ?? 0);
  expect(first).toBeGreaterThan(window);
  expect(second).toBeLessThan(window);
  expect(summaries()).toBe(0);
});

test("the user can write on while a server loads the model, and its window counts", async () => {
  const session = await open();
  model.model.findWindow = async () => {
    session.steer("In blue, please");
    return 2 * WINDOW;
  };
  await session.prompt("Which chair sells best?");
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain("In blue, please");
  expect(session.getContextUsage().contextWindow).toBe(2 * WINDOW);
});

test("a list of prices, which counts for more than it seems, fits beside the longest answer", async () => {
  Object.assign(model.model, { contextWindow: 262_144, maxTokens: 262_144 });
  const session = await open();
  // 90,000 characters. At 1.7 for each token, as digits cost more than words, they take about
  // 52,900 tokens, which leaves at most some 209,200 for the answer.
  const prices = "10293,2.45,118;".repeat(6_000);
  await session.prompt(prices);
  const asked = model.requests[0]?.options.maxTokens ?? 0;
  expect(asked).toBeGreaterThan(100_000);
  expect(prices.length / 1.7 + asked).toBeLessThan(262_144);
});

// 60,000 characters are about 15,800 tokens, more than the whole window, and there is no older
// conversation whose summary could make room.
test.each([
  { what: "instructions", appended: "rule ".repeat(12_000), prompt: "Hi" },
  { what: "a message", appended: "", prompt: "word ".repeat(12_000) },
])("$what that cannot fit fail without a request, and the user is told why", async ({ appended, prompt }) => {
  const session = await open({ resources: { appendSystemPrompt: [appended] } });
  await session.prompt(prompt);
  expect(session.messages.at(-1)).toMatchObject({
    stopReason: "error",
    errorMessage: expect.stringContaining("上下文窗口"),
  });
  expect(model.requests).toHaveLength(0);
});

const counting = (input: number) => ({ steps: ["Hello!"], usage: { ...EMPTY_USAGE, input } });

// The instructions take about 15,800 tokens by `sizeOf`, so a count of 4,096 shows that the server
// did not take in all of them. Counts of 37 or 0 are lower still but prove nothing, as cached
// tokens may be left out.
test.each([
  ["fills its window with the end of the request", counting(4096), "models.contextTooSmall"],
  [
    "names a window that the instructions nearly fill",
    [new LLMError("context size (20480 tokens) exceeded", { code: "unknown", statusCode: 400 })],
    "models.contextTooSmall",
  ],
  [
    "reports such a window like a failure that passes",
    [new LLMError("n_keep (21045) >= n_ctx (4096)", { code: "unknown", retryable: true })],
    "models.contextTooSmall",
  ],
  ["counts only what it had not cached", counting(37), undefined],
  ["counts nothing", counting(0), undefined],
])(
  "after an answer of a server that %s, the user is told of a window that is too small, or of nothing",
  async (_, answer, code) => {
    // Large enough for the session to send the request; with 12,000 it would fail beforehand, as
    // in the test above.
    model.model.contextWindow = 128_000;
    const session = await open({ resources: { appendSystemPrompt: ["rule ".repeat(12_000)] } });
    model.play(answer);
    await session.prompt("Hi");
    expect(session.messages.at(-1)).toMatchObject(code ? { failure: { code } } : { stopReason: "stop" });
    // Holds for the failure marked `retryable` too: a repetition would meet the same window.
    expect(model.requests).toHaveLength(1);
  },
);

test("a summary goes with the turns that it sums up", async () => {
  const session = await open();
  for (const turn of ["a", "b", "c", "d", "e"]) {
    session.markTurn(turn);
    await session.prompt(`Question ${turn} ${"word ".repeat(1_800)}`);
  }
  expect(summaries()).toBe(1);
  expect(session.getContextUsage().tokens).toBeGreaterThan(0);
  // Turn a, the oldest, is in the summary and is dropped here. A summary cannot be kept in part,
  // so it goes as a whole, and turn b is sent in its own words.
  session.keepTurns(new Set(["b", "e"]));
  // The last count was of messages that are now partly gone, so the usage is unknown until the
  // next answer.
  expect(session.getContextUsage()).toEqual({ tokens: null, contextWindow: WINDOW, percent: null });
  await session.prompt("Last");
  const text = JSON.stringify(model.requests.at(-1)?.messages);
  expect(text).not.toContain("SUMMARY");
  expect(text).toContain("Question b");
  expect(text).not.toContain("Question a");
});
