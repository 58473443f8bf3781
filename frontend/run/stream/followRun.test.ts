import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Event } from "@ag-ui/core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { ChatRunInput } from "../../../shared/api/chat.ts";
import { type Decision, getPendingConfirm, resolveConfirm } from "../confirmations/pendingConfirmations.ts";
import { followRun } from "./followRun.ts";
import { postAgUiRun } from "./postAgUiRun.ts";

type Answer = (response: ServerResponse) => unknown;

const input = {
  threadId: "chat",
  runId: "first",
  messages: [{ id: "q", role: "user", content: "hi" }],
  forwardedProps: { tavo: { model: "m" } },
} as unknown as ChatRunInput;

let server: Server;
let answers: Answer[] = [];
const received: ChatRunInput[] = [];

beforeAll(async () => {
  server = createServer(async (request, response) => {
    let body = "";
    for await (const piece of request) body += piece;
    received.push(JSON.parse(body));
    await answers.shift()?.(response);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const apiBase = `http://localhost:${(server.address() as AddressInfo).port}`;
  vi.stubGlobal("window", { __TAVOAGENT_CONFIG__: { apiBase } });
});
afterAll(() => {
  vi.unstubAllGlobals();
  server.close();
});

/** Plays these responses to one run, and gives the events that came out. */
async function follow(...responses: Answer[]): Promise<Event[]> {
  answers = responses;
  received.length = 0;
  const events: Event[] = [];
  const { signal } = new AbortController();
  await followRun(input, await postAgUiRun(input), (event) => events.push(event), signal);
  return events;
}

const stream =
  (...records: string[]) =>
  async (response: ServerResponse) => {
    response.writeHead(200, { "content-type": "text/event-stream" });
    for (const byte of Buffer.from(records.join(""))) {
      response.write(Buffer.of(byte));
      await nextTurn();
    }
    response.end();
  };
const data = (event: object) => `data: ${JSON.stringify(event)}\n\n`;
const text = (delta: string) => data({ type: "TEXT_MESSAGE_CONTENT", delta });
const finished = data({ type: "RUN_FINISHED" });
const interrupt = (runId: string, ids: string[], metadata: object | null = null) =>
  data({
    type: "RUN_FINISHED",
    runId,
    outcome: { type: "interrupt", interrupts: ids.map((id) => ({ id, message: "", metadata })) },
  });

test("events arrive whole, however their bytes are cut, between heartbeats, and without a last empty line", async () => {
  const events = await follow(
    stream(text("你好"), ": heartbeat\n\n", "event: message\n", text("😀"), finished.trimEnd()),
  );
  expect(events).toMatchObject([{ delta: "你好" }, { delta: "😀" }, { type: "RUN_FINISHED" }]);
});

test.each<[string, Answer, RegExp]>([
  ["ends without a final event", stream(text("half")), /连接中断|connection .* lost/],
  [
    "breaks off",
    async (response) => {
      response.writeHead(200, { "content-type": "text/event-stream" });
      response.write(text("half"));
      await nextTurn();
      response.destroy();
    },
    /连接中断|connection .* lost/,
  ],
  ["holds no JSON", stream("data: {\n\n"), /JSON/],
  ["reports an error", stream(text("half"), data({ type: "RUN_ERROR", message: "No quota" })), /^No quota$/],
  ["is a failure", (response) => response.writeHead(500).end("x".repeat(900)), /^Backend error 500: x{500}$/],
  [
    "is a refusal",
    (response) =>
      response
        .writeHead(200, { "content-type": "application/json; charset=utf-8" })
        .end('{"success":false,"error":{"code":"X","message":"Incomplete"}}'),
    /^Incomplete$/,
  ],
])("a run fails when its response %s", async (_, answer, message) => {
  await expect(follow(answer)).rejects.toThrow(message);
});

test("each decision names the run that asked for it, and repeats the first request otherwise", async () => {
  const run = follow(
    stream(interrupt("first", ["a", "b"])),
    stream(text("more"), interrupt("second", ["c"])),
    stream(finished),
  );
  for (const [confirmId, allowed] of [
    ["a", true],
    ["c", false],
  ] as const) {
    await expect.poll(getPendingConfirm).toMatchObject({ confirmId });
    expect(getPendingConfirm()).toMatchObject({ conversationId: "chat", toolName: "tool", input: {} });
    expect(getPendingConfirm()?.description).not.toBe("");
    resolveConfirm(confirmId, allowed);
  }
  expect(await run).toMatchObject([
    { type: "RUN_FINISHED" },
    { delta: "more" },
    {},
    { type: "RUN_FINISHED" },
  ]);
  const resume = (interruptId: string, approved: boolean) => [
    { interruptId, status: "resolved", payload: { approved } },
  ];
  expect(received).toEqual([
    input,
    { ...input, runId: expect.any(String), parentRunId: "first", resume: resume("a", true) },
    { ...input, runId: expect.any(String), parentRunId: "second", resume: resume("c", false) },
  ]);
});

test("who allows all mails of an answer is asked about other things again, and about the next answer's mails", async () => {
  const mails = { subject: { kind: "mails", newPeople: [], mails: [] } };
  const decide = async (confirmId: string, decision: Decision) => {
    await expect.poll(getPendingConfirm).toMatchObject({ confirmId });
    resolveConfirm(confirmId, decision);
  };
  const run = follow(
    stream(interrupt("1", ["first mail"], mails)),
    stream(interrupt("2", ["second mail"], mails)),
    stream(interrupt("3", ["deletion"])),
    stream(interrupt("4", ["third mail"], mails)),
    stream(finished),
  );
  await decide("first mail", "all");
  await decide("deletion", false);
  await run;
  const answers = received.flatMap(({ resume = [] }) => resume.map(({ payload }) => payload));
  expect(answers).toEqual([true, true, false, true].map((approved) => ({ approved })));
  const next = follow(stream(interrupt("5", ["next answer"], mails)), stream(finished));
  await decide("next answer", true);
  await next;
});
