import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedModel } from "../../e2e/support/ScriptedModel.ts";
import { Standstill } from "../loop/Standstill.ts";
import { emptyAnswer } from "../loop/streamAnswer.ts";
import { type Tool, textResult } from "../loop/Tool.ts";
import { createSession } from "./createSession.ts";
import { SessionStore } from "./SessionStore.ts";

let folder: string;
let model: ScriptedModel;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "stuck-models-"));
  model = new ScriptedModel();
});

afterEach(() => rm(folder, { recursive: true, maxRetries: 5 }));

const reply: Tool = {
  name: "reply",
  description: "Answers a mail",
  parameters: { type: "object" },
  reach: ({ uid, text }) => {
    const mail = { recipients: ["ben@lumo.example"], subject: "Re: Lamps", text: String(text) };
    return { sends: [{ ...mail, attachments: [], answers: { uid } }] };
  },
  execute: async (id) => textResult(`Sent as ${id}`),
};

function open() {
  const store = SessionStore.inMemory(folder);
  return createSession({
    store,
    model: model.model,
    stream: model.stream,
    shellPath: undefined,
    customTools: [reply],
  });
}

const missing = (path: string) => [{ toolCall: "read", arguments: { path } }];
const answering = (uid: number, count: number) => [
  { toolCall: "reply", arguments: { uid, text: `Dear Ben, ${count}` } },
];

test.each([
  { what: "the same call over and over", answer: () => missing("prices.csv"), requests: 5 },
  {
    what: "a call that reads the same between two failures",
    answer: (count: number) => (count % 2 ? [{ toolCall: "ls" }] : missing("prices.csv")),
    requests: 9,
  },
  { what: "a call that works and brings nothing new", answer: () => [{ toolCall: "ls" }], requests: 21 },
  { what: "ever new answers to the same mail", answer: (count: number) => answering(7, count), requests: 5 },
  { what: "ever new calls that all fail", answer: (count: number) => missing(`${count}.csv`), requests: 20 },
])("the turn of a model that tries $what ends", async ({ answer, requests }) => {
  const session = await open();
  model.otherwise = () => (model.requests.length > requests ? ["Done."] : answer(model.requests.length));
  await session.prompt("What does the chair cost?");
  expect(model.requests).toHaveLength(requests);
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain("Nothing new has come");
  expect(session.messages.at(-1)).toMatchObject({
    stopReason: "error",
    failure: { code: "models.stuck" },
  });
});

test.each([
  {
    what: "a call that fails again after each change of a file",
    answer: (count: number) => [
      { toolCall: "write", arguments: { path: "macro.txt", content: `Try ${count}` } },
      ...missing("result.txt"),
    ],
  },
  { what: "an answer to each of many mails", answer: (count: number) => answering(count, 1) },
])("$what is no repetition", async ({ answer }) => {
  const session = await open();
  model.play(...Array.from({ length: 12 }, (_, count) => answer(count)), ["Done."]);
  await session.prompt("Mend the macro, and answer my mails");
  expect(session.messages.at(-1)).toMatchObject({ content: [{ text: "Done." }] });
  expect(JSON.stringify(session.messages)).not.toContain("Nothing new");
});

test.each([
  ["looks again at once", Number.POSITIVE_INFINITY, false, 21],
  ["waits between its looks", 0, false, 101],
  ["waits between calls that fail", 0, true, 21],
])("a model that %s is stopped in time", (_, pauseMs, isError, looks) => {
  const standstill = new Standstill(pauseMs);
  const call = { toolCallId: "a", toolName: "look", args: {} };
  const end = { ...call, reach: {}, hasRun: true, isError, result: { content: [], details: {} } };
  let count = 0;
  for (; !standstill.isFinal; count++) {
    standstill.follow({ type: "message_start", message: emptyAnswer(model.model) });
    standstill.follow({ type: "tool_execution_start", ...call });
    standstill.follow({ type: "tool_execution_end", ...end });
  }
  expect(count).toBe(looks);
});

test("a model that only announces work is not asked to go on", async () => {
  const session = await open();
  model.play(["Let me check the file first."]);
  await session.prompt("Send Marco the quotation");
  expect(model.requests).toHaveLength(1);
});

test.each([
  '<tool_call>{"name": "ls", "arguments": {}}</tool_call>',
  "<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>ls<｜tool▁sep｜>{}<｜tool▁call▁end｜><｜tool▁calls▁end｜>",
  '<｜DSML｜function_calls><｜DSML｜invoke name="ls"></｜DSML｜invoke></｜DSML｜function_calls>',
])("a model that only writes %s is given up, and the user is told to choose another", async (text) => {
  const session = await open();
  model.otherwise = () => [text];
  await session.prompt("Find the price list");
  expect(session.messages.at(-1)).toMatchObject({ stopReason: "error", failure: { code: "models.noTools" } });
});

test("a model that says nothing after its calls is asked to go on, or to say how it ended", async () => {
  const session = await open();
  model.play([{ toolCall: "ls" }], [], ["There is no price list."]);
  await session.prompt("Find the price list");
  expect(session.messages.at(-1)).toMatchObject({ content: [{ text: "There is no price list." }] });
});
