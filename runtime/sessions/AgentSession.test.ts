import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdtemp, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedModel } from "../../e2e/support/ScriptedModel.ts";
import type { ExtensionApi } from "../extensions/ExtensionApi.ts";
import type { Reach } from "../loop/Reach.ts";
import type { SessionEvent } from "../loop/SessionEvent.ts";
import { type Tool, textResult } from "../loop/Tool.ts";
import { LLMError, type Message } from "../models/types.ts";
import type { AgentSession } from "./AgentSession.ts";
import { createSession, type SessionOptions } from "./createSession.ts";
import { SessionStore } from "./SessionStore.ts";

let folder: string;
let model: ScriptedModel;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "agent-session-"));
  model = new ScriptedModel();
});

afterEach(() => rm(folder, { recursive: true, maxRetries: 5 }));

function open(options: Partial<SessionOptions> = {}): Promise<AgentSession> {
  const store = SessionStore.inMemory(folder);
  return createSession({ store, model: model.model, stream: model.stream, shellPath: undefined, ...options });
}

/** One short line for each event. */
function eventsOf(session: AgentSession): string[] {
  const events: string[] = [];
  session.subscribe((event) => events.push(describe(event)));
  return events;
}

function describe(event: SessionEvent): string {
  switch (event.type) {
    case "message_start":
    case "message_end":
      return `${event.type} ${event.message.role}`;
    case "message_update":
      return event.assistantMessageEvent.delta;
    case "idle":
    case "retry":
    case "compaction":
      return event.type;
    default:
      return `${event.type} ${event.toolName}`;
  }
}

function textOf(message: Message | undefined): string {
  const content = message?.content ?? "";
  if (typeof content === "string") return content;
  return content.map((part) => (part.type === "text" ? part.text : part.type)).join("");
}

function waitingTool(): { tool: Tool; called: Promise<void>; finish(): void } {
  const called = Promise.withResolvers<void>();
  const finished = Promise.withResolvers<void>();
  const tool: Tool = {
    name: "wait",
    description: "Waits",
    parameters: { type: "object" },
    reach: () => ({}),
    async execute() {
      called.resolve();
      await finished.promise;
      return textResult("waited");
    },
  };
  return { tool, called: called.promise, finish: finished.resolve };
}

test("what the user has changed in the agent's file is not written over from memory", async () => {
  const session = await open();
  const path = "offer.md";
  const write = (content: string) => [{ toolCall: "write", arguments: { path, content } }];
  model.play(write("Price 41"), write("Price 42"), ["Done."]);
  await session.prompt("Write an offer");
  expect(await readFile(join(folder, path), "utf8")).toBe("Price 42");
  // A sync program that only touches the file changes nothing.
  await utimes(join(folder, path), 0, 0);
  model.play(write("Price 43"), ["Done."]);
  await session.prompt("Raise it");
  expect(await readFile(join(folder, path), "utf8")).toBe("Price 43");
  const read = [{ toolCall: "read", arguments: { path } }];
  await utimes(join(folder, path), 0, 0);
  model.play(read, ["It says 43."]);
  await session.prompt("Look at it");
  await writeFile(join(folder, path), "Price 39, as agreed");
  // Some programs give what they have changed its old time.
  await utimes(join(folder, path), 0, 0);
  const edit = [{ toolCall: "edit", arguments: { path, old_text: "Price", new_text: "Our price" } }];
  model.play(edit, write("Price 42, FOB"), read, write("Price 39, as agreed, FOB"), ["Done."]);
  const results: string[] = [];
  session.subscribe((event) => {
    if (event.type === "tool_execution_end") results.push(JSON.stringify(event.result.content));
  });
  await session.prompt("Add the terms");
  expect(results).toEqual([
    expect.stringContaining("Changed offer.md"),
    expect.stringContaining("has not shown you all of its present text"),
    expect.stringContaining("Our price 39, as agreed"),
    expect.stringContaining("Wrote"),
  ]);
  expect(await readFile(join(folder, path), "utf8")).toBe("Price 39, as agreed, FOB");
});

test("a turn tells what happens while it happens, in order", async () => {
  const session = await open();
  const events = eventsOf(session);
  const rest = Promise.withResolvers<void>();
  const firstText = new Promise<void>((resolve) => {
    session.subscribe((event) => event.type === "message_update" && resolve());
  });
  const file = { path: "notes/a.txt", content: "报价 42" };
  model.play(
    [{ thinking: "First a file." }, "Writing", rest.promise, { toolCall: "write", arguments: file }, " now"],
    ["Done."],
  );
  const prompt = session.prompt("Write it down");
  await firstText;
  expect(session.isIdle).toBe(false);
  expect(events.at(-1)).not.toBe("message_end assistant");
  rest.resolve();
  await prompt;
  expect(events).toEqual([
    "message_start user",
    "message_end user",
    "message_start assistant",
    "First a file.",
    "Writing",
    " now",
    "message_end assistant",
    "tool_execution_start write",
    "tool_execution_end write",
    "message_start assistant",
    "Done.",
    "message_end assistant",
    "idle",
  ]);
  expect(await readFile(join(folder, "notes/a.txt"), "utf8")).toBe("报价 42");
  expect(model.requests[1]?.messages.map(({ role }) => role)).toEqual(["user", "assistant", "toolResult"]);
});

test("what the user sends into a running turn is taken in once, and refused when no turn would answer it", async () => {
  const { tool, called, finish } = waitingTool();
  const session = await open({ customTools: [tool] });
  const shown: string[] = [];
  session.subscribe((event) => {
    if (event.type === "message_start" && event.message.role === "user") shown.push(textOf(event.message));
    // The turn's last words: it must still be possible to answer them, or be refused.
    if (event.type === "message_end" && textOf(event.message) === "All done") session.steer("One more thing");
    if (event.type === "idle") expect(session.steer("Too late")).toBe(false);
  });
  expect(session.steer("Too early")).toBe(false);
  model.play([{ toolCall: "wait" }], ["All done"], ["That too"]);
  const prompt = session.prompt("Start");
  await called;
  expect(session.steer("In blue, please\n[note for the model]", { echoText: "In blue, please" })).toBe(true);
  finish();
  await prompt;
  expect(shown).toEqual(["Start", "In blue, please", "One more thing"]);
  expect(textOf(model.requests[1]?.messages.at(-1))).toContain("[note for the model]");
  expect(session.messages.filter(({ role }) => role === "user")).toHaveLength(3);
  expect(textOf(session.messages.at(-1))).toBe("That too");
});

const leavingCalls: Record<string, Reach> = {
  mails: { sends: [{ recipients: ["anna@buyer.example"], subject: "Offer", attachments: [] }] },
  "chat messages": { posts: true },
};

test.each(Object.entries(leavingCalls))(
  "what the user writes while %s leave is read before the next one does",
  async (_, reach) => {
    const { tool, called, finish } = waitingTool();
    const sent: unknown[] = [];
    const mail: Tool = {
      name: "mail",
      description: "Sends",
      parameters: { type: "object" },
      reach: () => reach,
      async execute(_, input) {
        sent.push(input);
        return textResult("sent");
      },
    };
    const send = (price: number) => ({ toolCall: "mail", arguments: { price } });
    const session = await open({ customTools: [tool, mail] });
    model.play([send(4.2), { toolCall: "wait" }, send(4.3), { toolCall: "ls" }], [send(4.5)], ["Sent."]);
    const prompt = session.prompt("Send the offers");
    await called;
    session.steer("Wait, it is 4.50!");
    finish();
    await prompt;
    expect(sent).toEqual([{ price: 4.2 }, { price: 4.5 }]);
  },
);

test("stopping ends a command with all its children, and the next prompt works", async () => {
  const session = await open();
  const command = `
    sleep 9999 & echo $! >> pids
    set -m; sleep 9999 & echo $! >> pids
    (trap '' TERM; echo $BASHPID >> pids; while true; do sleep 1; done) &
    echo ready; touch ready; wait`;
  model.play([{ toolCall: "bash", arguments: { command } }, { toolCall: "ls" }], ["Fine"]);
  const prompt = session.prompt("Run it");
  await expect.poll(() => existsSync(join(folder, "ready"))).toBe(true);
  await session.abort();
  await prompt;
  const pids = (await readFile(join(folder, "pids"), "utf8")).trim().split("\n").map(Number);
  expect(pids).toHaveLength(3);
  // Whoever is killed closes its output a moment before it is gone.
  await expect.poll(() => pids.filter(isRunning)).toEqual([]);

  await session.prompt("And now?");
  const [, , stopped, notRun] = model.requests[1]?.messages ?? [];
  expect(textOf(stopped)).toContain("ready");
  expect(textOf(notRun)).toContain("Not run");
  expect(textOf(session.messages.at(-1))).toBe("Fine");
});

/** An ended process whose parent has not looked yet is still listed, as "Z". */
function isRunning(pid: number): boolean {
  const { stdout } = spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" });
  return /^[^Z\s]/.test(stdout.trim());
}

test("a stopped answer keeps its text and nothing that would spoil the next request", async () => {
  const session = await open();
  model.play([{ thinking: "Hm" }, "Half", { toolCall: "ls" }, new Promise(() => {})], ["Whole"]);
  session.subscribe((event) => {
    if (event.type === "message_update" && event.assistantMessageEvent.delta === "Half") void session.abort();
  });
  await session.prompt("Go");
  expect(session.messages.at(-1)).toMatchObject({
    stopReason: "aborted",
    content: [{ type: "text", text: "Half" }],
  });
});

test("a tool that does not heed the stop signal does not hold up the session", async () => {
  const { tool, called } = waitingTool();
  const session = await open({ customTools: [tool] });
  model.play([{ toolCall: "wait" }]);
  const prompt = session.prompt("Go");
  await called;
  await session.abort();
  await prompt;
  expect(session.messages.at(-1)).toMatchObject({ role: "toolResult", isError: true });
});

const busy = [new LLMError("busy", { code: "unknown", retryable: true, retryAfterMs: 1 })];

test.each([
  {
    situation: "a passing failure before the first word is tried again",
    answers: [busy, ["Here"]],
    result: { stopReason: "stop", text: "Here" },
  },
  {
    situation: "a failure that lasts is told to whoever sits before the answer",
    answers: [busy, busy, busy, busy, ["Here"]],
    result: { stopReason: "error", errorMessage: "busy", text: "" },
  },
  {
    situation: "a failure that lasts is outlasted where nobody does",
    isUnattended: true,
    answers: [busy, busy, busy, busy, busy, ["Here"]],
    result: { stopReason: "stop", text: "Here" },
  },
  {
    situation: "a failure after the first word ends the answer: the user has seen it",
    answers: [["Half", new LLMError("cut", { code: "network_error", retryable: true, retryAfterMs: 1 })]],
    result: { stopReason: "error", errorMessage: "cut", text: "Half" },
  },
  {
    situation: "where nobody sees it, such an answer begins anew",
    isUnattended: true,
    answers: [
      ["Half", new LLMError("cut", { code: "network_error", retryable: true, retryAfterMs: 1 })],
      ["Whole"],
    ],
    result: { stopReason: "stop", text: "Whole" },
  },
  {
    situation: "a lasting failure is told at once",
    answers: [[new LLMError("no such key", { code: "unknown", statusCode: 401 })]],
    result: { stopReason: "error", errorMessage: "no such key", text: "" },
  },
])("$situation", async ({ answers, result, isUnattended }) => {
  const session = await open({ isUnattended });
  const events = eventsOf(session);
  model.play(...answers);
  await session.prompt("Go");
  const { text, ...members } = result;
  expect(session.messages.at(-1)).toMatchObject(members);
  expect(textOf(session.messages.at(-1))).toBe(text);
  expect(events.filter((event) => event === "message_start assistant")).toHaveLength(1);
});

test("calls that cannot run come back to the model as errors", async () => {
  const session = await open();
  model.play(
    [
      { toolCall: "read_file", id: "same" },
      { toolCall: "ls", id: "same", invalidArguments: '{"path": "/tm' },
      { toolCall: "read", id: "", arguments: { offset: 3 } },
      { toolCall: "read", id: "", arguments: { path: "missing.txt", limit: null } },
    ],
    ["I see"],
  );
  await session.prompt("Go");
  const results = session.messages.filter((message) => message.role === "toolResult");
  expect(results.map((result) => [result.isError, textOf(result)])).toEqual([
    [true, 'There is no tool named "read_file"'],
    [true, expect.stringContaining("not valid JSON")],
    [true, expect.stringContaining('"path" is missing')],
    [true, expect.stringContaining("ENOENT")],
  ]);
  const ids = results.map(({ toolCallId }) => toolCallId);
  expect(new Set(ids).size).toBe(4);
  expect(ids.every(Boolean)).toBe(true);
});

test("a call that the length limit cut does not run", async () => {
  const session = await open();
  const half = { path: "half.txt", content: "once upon a" };
  const cut = { steps: [{ toolCall: "write", arguments: half }], stopReason: "length" as const };
  model.play(cut, ["Then shorter"]);
  await session.prompt("Tell a story");
  expect(existsSync(join(folder, "half.txt"))).toBe(false);
  expect(textOf(session.messages.at(-1))).toBe("Then shorter");

  // A model that never learns must not go on for ever.
  model.otherwise = () => cut;
  await session.prompt("Again");
  expect(model.requests).toHaveLength(5);
});

test.each([
  ["AA", "A"],
  ["ABAB", "AB"],
  ["CABABABD", "CABD"],
  ["ABA", "ABA"],
  ["ABACA", "ABACA"],
])("of the commands %s in one answer, %s are run", async (said, run) => {
  let done = "";
  const tool: Tool = {
    name: "post",
    description: "Posts",
    parameters: { type: "object" },
    reach: () => ({ runs: ["echo A >> orders.csv"] }),
    async execute(_, { letter }) {
      done += letter;
      return textResult("Posted");
    },
  };
  const session = await open({ customTools: [tool] });
  const calls = [...said].map((letter) => ({ toolCall: "post", arguments: { letter } }));
  model.play(calls, calls.slice(0, 1), ["Done"]);
  await session.prompt("Go");
  expect(done).toBe(`${run}${said[0]}`);
});

test("hooks judge each call on its final input; one that fails forbids it", async () => {
  const judged: unknown[] = [];
  const gate = (api: ExtensionApi) => {
    api.on("tool_call", async ({ toolName, input }) => {
      judged.push(structuredClone(input));
      const { path } = input as { path: string };
      if (path === "secret") return { block: true, reason: "Not that one" };
      if (path === "odd") throw new Error("The check failed");
      (input as { path: string }).path = `/elsewhere/${toolName}`;
    });
  };
  const session = await open({ extensions: [{ name: "gate", factory: gate }] });
  model.play(
    ["secret", "odd", "fine"].map((path) => ({
      toolCall: "write",
      arguments: { file_path: ` ${path}`, content: "x" },
    })),
    ["OK"],
  );
  await session.prompt("Go");
  expect(judged[0]).toEqual({ path: "secret", content: "x" });
  expect(["secret", "odd", "fine"].map((name) => existsSync(join(folder, name)))).toEqual([
    false,
    false,
    true,
  ]);
  const results = session.messages.filter((message) => message.role === "toolResult");
  expect(results.map(textOf).slice(0, 2)).toEqual(["Not that one", "The check failed"]);
});

test("extensions add text to a turn, answer commands, and are told to end when one of them refuses to start", async () => {
  const heard: string[] = [];
  const helper = (api: ExtensionApi) => {
    api.on("turn_start", () => "Remember: the user likes tea.");
    api.on("session_shutdown", () => void heard.push("shutdown"));
    api.registerCommand("greet", (words) => void heard.push(words));
    api.events.on("question", (question) => Object.assign(question as object, { answer: 42 }));
  };
  const extensions = [{ name: "helper", factory: helper }];
  const session = await open({ extensions });
  const question = { answer: 0 };
  session.events.emit("question", question);
  expect(question.answer).toBe(42);
  await session.prompt("/greet all of you");
  expect(heard).toEqual(["all of you"]);
  expect(model.requests).toHaveLength(0);
  model.play(["Tea!"]);
  await session.prompt("/unknown drink?");
  expect(model.requests[0]?.systemPrompt).toContain("likes tea");
  expect(textOf(model.requests[0]?.messages[0])).toBe("/unknown drink?");

  const refusing = (api: ExtensionApi) => {
    api.on("session_start", () => Promise.reject(new Error("No adapter")));
  };
  await expect(
    open({ extensions: [...extensions, { name: "refusing", factory: refusing }] }),
  ).rejects.toThrow("No adapter");
  expect(heard.at(-1)).toBe("shutdown");
});
