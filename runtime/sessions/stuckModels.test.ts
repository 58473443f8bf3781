import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedModel } from "../../e2e/support/ScriptedModel.ts";
import { createSession } from "./createSession.ts";
import { SessionStore } from "./SessionStore.ts";

let folder: string;
let model: ScriptedModel;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "stuck-models-"));
  model = new ScriptedModel();
});

afterEach(() => rm(folder, { recursive: true, maxRetries: 5 }));

function open() {
  const store = SessionStore.inMemory(folder);
  return createSession({
    store,
    model: model.model,
    stream: model.stream,
    shellPath: undefined,
  });
}

const missing = (path: string) => [{ toolCall: "read", arguments: { path } }];

test.each([
  { what: "the same call over and over", answer: () => missing("prices.csv"), requests: 5 },
  {
    what: "a call that reads the same between two failures",
    answer: (count: number) => (count % 2 ? [{ toolCall: "ls" }] : missing("prices.csv")),
    requests: 10,
  },
  { what: "a call that works and brings nothing new", answer: () => [{ toolCall: "ls" }], requests: 26 },
  { what: "ever new calls that all fail", answer: (count: number) => missing(`${count}.csv`), requests: 25 },
])("the turn of a model that tries $what ends", async ({ answer, requests }) => {
  const session = await open();
  model.otherwise = () => answer(model.requests.length);
  await session.prompt("What does the chair cost?");
  expect(model.requests).toHaveLength(requests);
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain("nothing has changed meanwhile");
  expect(session.messages.at(-1)).toMatchObject({
    stopReason: "error",
    failure: { code: "models.stuck" },
  });
});

test("who repeats a call with good reason goes on", async () => {
  const session = await open();
  const look = { toolCall: "bash", arguments: { command: "sleep 0.01; test -f export.csv" } };
  const change = (count: number) => [
    { toolCall: "write", arguments: { path: "macro.txt", content: `Try ${count}` } },
    ...missing("result.txt"),
  ];
  const looks = Array.from({ length: 12 }, () => [look]);
  model.play(...looks, ...Array.from({ length: 12 }, (_, count) => change(count)), ["Done."]);
  await session.prompt("Export it, then mend the macro");
  expect(session.messages.at(-1)).toMatchObject({ content: [{ text: "Done." }] });
  expect(JSON.stringify(session.messages)).not.toContain("nothing has changed");
});

test("who only announces work is not sent on", async () => {
  const session = await open();
  model.play(["Let me check the file first."]);
  await session.prompt("Send Marco the quotation");
  expect(model.requests).toHaveLength(1);
});

test("of a model that writes its calls as text also after that, the user reads that it has no use here", async () => {
  const session = await open();
  model.otherwise = () => ['<tool_call>{"name": "ls", "arguments": {}}</tool_call>'];
  await session.prompt("Find the price list");
  expect(session.messages.at(-1)).toMatchObject({ stopReason: "error", failure: { code: "models.noTools" } });
});

test("who falls silent after a call is asked to go on, or to say how it ended", async () => {
  const session = await open();
  model.play([{ toolCall: "ls" }], [], ["There is no price list."]);
  await session.prompt("Find the price list");
  expect(session.messages.at(-1)).toMatchObject({ content: [{ text: "There is no price list." }] });
});
