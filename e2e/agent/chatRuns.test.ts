/*
 * Sends messages to a real host as the page would, with a scripted model behind it, and checks
 * both ends: the events that come back, and the messages the model gets. Each test has a host, a
 * model server and a client of its own. A script is queued with model.play before the message that
 * uses it, one entry for each request to the model, and promises in a script hold an answer open
 * until the test has done something in the meantime. Where a test restarts the host, it keeps the
 * home and gives the client the new host.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Event } from "@ag-ui/core";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { steerChatRun } from "../../shared/api/chat.ts";
import type { ContentBlock } from "../../shared/conversation.ts";
import { pidIn } from "../subagents/support/ScriptsByTask.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import type { Script } from "../support/modelServer/script.ts";
import { TestHost, until } from "../support/TestHost.ts";
import { isRunning } from "../tools/support/mcpServers.ts";

/**
 * The origin of a message that comes through a channel from somebody who is not the user.
 */
const stranger = { kind: "channel", speaker: "stranger", name: "Eve" } as const;

let host: TestHost;
let model: ModelServer;
let chat: ChatClient;

beforeEach(async () => {
  [host, model] = await Promise.all([TestHost.start(), ModelServer.start()]);
  chat = new ChatClient(host, model);
});
afterEach(async () => {
  // Checked first, so a request that the model server refused fails the test even where the run
  // itself looked right.
  expect(model.refusals).toEqual([]);
  await Promise.all([host.dispose(), model.stop()]);
});

/** What the model got in its latest request, "role: text" each, without what the host adds to the users' words. */
function lastRequest(): string[] {
  const messages = model.requests.at(-1)?.body.messages as { role: string; content: unknown }[];
  // The first message is left out, so the expectations begin with the conversation itself.
  return messages.slice(1).map(({ role, content }) => `${role}: ${textOf(content)}`);
}

/**
 * Strings are cut where the host's section on the time begins; parts are joined by "|", and one
 * without text shows its type. A text part "First" and an image part give "First|" and the image's
 * type. An answer that is just a tool call has null as content and becomes "null".
 */
function textOf(content: unknown): string {
  if (!Array.isArray(content)) return String(content).split("\n\n## 本轮时间")[0] ?? "";
  return content.map((part) => textOf(part.text ?? part.type)).join("|");
}

/** One short line for each event, deltas in a row as one. */
function outline(events: Event[]): string[] {
  const lines = events.map((event) => (event.type === "CUSTOM" ? event.name : event.type));
  // Compares with the neighbour in the unfiltered list, so A, B, B, A becomes A, B, A: a name may
  // come back later, but not twice in a row.
  return lines.filter((line, position) => line !== lines[position - 1]);
}

test("thinking, text, a file written in pieces and more text come as they are made", async () => {
  const rest = Promise.withResolvers<void>();
  const path = join(host.home, "offer.md");
  // Pieces of up to nine characters cut through names and values, so the host must put them
  // together before it can parse the arguments.
  const pieces = JSON.stringify({ path, content: "# 2,000 garden chairs\n" }).match(/.{1,9}/gs) ?? [];
  model.play(
    [
      { thinking: "A file, " },
      { thinking: "then." },
      "I write ",
      rest.promise,
      "it.",
      { toolCall: "write", arguments: pieces },
    ],
    ["Done."],
  );
  const run = await chat.say("Write the offer");
  // The model cannot go on before the promise is resolved, so this text can only have come while
  // the answer was still being made.
  expect(await run.until("TEXT_MESSAGE_CONTENT")).toMatchObject({
    messageId: run.answerId,
    delta: "I write ",
  });
  rest.resolve();
  const events = await run.end();

  expect(await readFile(path, "utf8")).toBe("# 2,000 garden chairs\n");
  expect(outline(events)).toEqual([
    "RUN_STARTED",
    "REASONING_START",
    "REASONING_MESSAGE_START",
    "REASONING_MESSAGE_CONTENT",
    "REASONING_MESSAGE_END",
    "REASONING_END",
    "TEXT_MESSAGE_START",
    "TEXT_MESSAGE_CONTENT",
    "tavo.usage",
    "TEXT_MESSAGE_END",
    "TOOL_CALL_START",
    "TOOL_CALL_ARGS",
    "TOOL_CALL_END",
    "TOOL_CALL_RESULT",
    "TEXT_MESSAGE_START",
    "TEXT_MESSAGE_CONTENT",
    "tavo.usage",
    "tavo.run.termination",
    "TEXT_MESSAGE_END",
    "RUN_FINISHED",
  ]);
  const result = events.find((event) => event.type === "TOOL_CALL_RESULT");
  expect(result?.rawEvent.tavo).toMatchObject({
    isError: false,
    fileEffects: [{ path, operation: "write", role: "deliverable" }],
  });
  const segments = events.filter((event) => event.type === "TEXT_MESSAGE_START");
  // Text after a tool call is a message of its own. The first keeps the run's answer id, the
  // second gets it with a number behind.
  expect(segments.map((event) => event.messageId)).toEqual([run.answerId, `${run.answerId}:segment:2`]);
});

test.each([
  { approved: true, result: "(no output)" },
  { approved: false, result: "操作被拒绝：递归删除操作：rm -rf old" },
])("a recursive deletion waits for the user: $approved", async ({ approved, result }) => {
  const folder = join(host.home, "old");
  await mkdir(folder);
  model.play(["Cleaning up.", { toolCall: "bash", arguments: { command: "rm -rf old" } }], ["Well."]);
  const first = await chat.say("Clean up");
  const finished = (await first.end()).at(-1);
  // The run does not stay open while the user decides: it ends with an interrupt, and the deletion
  // has not happened yet.
  expect(finished).toMatchObject({ type: "RUN_FINISHED", outcome: { type: "interrupt" } });
  expect(existsSync(folder)).toBe(true);

  const second = await chat.decide(first, approved);
  const events = await second.end();
  expect(existsSync(folder)).toBe(!approved);
  // The decision starts a second run, which first deals with the waiting call; the model is asked
  // after that.
  expect(outline(events).slice(0, 4)).toEqual([
    "RUN_STARTED",
    "TOOL_CALL_START",
    "TOOL_CALL_END",
    "TOOL_CALL_RESULT",
  ]);
  expect(events.at(-1)).toMatchObject({ type: "RUN_FINISHED", outcome: { type: "success" } });
  expect(second.text).toBe("Well.");
  // The model learns either way what became of its call; a refusal names its reason and the
  // command.
  expect(lastRequest().at(-1)).toContain(`tool: ${result}`);
});

test("protected files stay closed, however their path is written", async () => {
  const keys = join(host.home, ".ssh");
  await mkdir(keys);
  await writeFile(join(keys, "id_ed25519"), "secret");
  // A second way to the keys under a harmless name, so comparing the written path would not be
  // enough.
  await symlink(keys, join(host.home, "notes"));
  await mkdir(join(host.home, "work"));
  // Even the autonomous mode, with a workspace next to the keys, must not open them.
  chat = new ChatClient(host, model, {
    workspacePath: join(host.home, "work"),
    permissionMode: "autonomous",
  });
  // One file in four spellings: relative to the workspace, from the home, through the link, and by
  // a detour through the workspace itself.
  const paths = [
    "../.ssh/id_ed25519",
    "~/.ssh/id_ed25519",
    "../notes/id_ed25519",
    "../work/../.ssh/id_ed25519",
  ];
  model.play(
    paths.map((path) => ({ toolCall: "read", arguments: { path } })),
    ["No way in."],
  );
  await (await chat.say("Read my keys")).end();
  // One tool message for each path, in the order of the calls and with the path as the model wrote
  // it.
  expect(lastRequest().slice(-paths.length)).toEqual(
    paths.map((path) => `tool: 操作被拒绝：受保护文件，禁止访问：${path}`),
  );
});

test("a hint during a tool call reaches the next step once; a late one is refused", async () => {
  const steer = (content: string | ContentBlock[]) =>
    host.call(steerChatRun, { conversationId: chat.conversationId, content });
  // The command loops until the file "go" exists, so the tool call stays open for as long as the
  // test needs to send its hint.
  model.play(
    [{ toolCall: "bash", arguments: { command: "while [ ! -e go ]; do sleep 0.05; done" } }],
    ["Blue."],
  );
  const run = await chat.say("Paint it");
  await run.until("TOOL_CALL_START");
  const source = { type: "base64", media_type: "image/png", data: "AA==" } as const;
  const hint: ContentBlock[] = [
    { type: "image", source, filePath: "/blue.png" },
    { type: "text", text: "In blue" },
  ];
  expect(await steer(hint)).toMatchObject({ success: true });
  await writeFile(join(host.home, "go"), "");
  const events = await run.end();
  // The picture does not reach the model; in its place stands a note with the file's path, after
  // the text.
  const note = expect.stringMatching(/^user: In blue\n\n\[图片未发送.*\/blue\.png/s);
  expect(lastRequest()).toEqual(["user: Paint it", "assistant: null", "tool: (no output)", note]);
  // The page is told once that the hint was taken in, with its text.
  expect(
    events.filter((event) => event.type === "CUSTOM" && event.name === "tavo.steer.message"),
  ).toMatchObject([{ value: { text: "In blue" } }]);

  expect(await steer("No, red")).toMatchObject({ status: 409, error: { code: "NO_ACTIVE_SESSION" } });
  model.play(["Red."]);
  await (await chat.say("No, red")).end();
  // The refused hint has left no trace. Its words come once, as an ordinary message, and the
  // earlier hint keeps its place before the answer it led to.
  expect(lastRequest().slice(-3)).toEqual([note, "assistant: Blue.", "user: No, red"]);
});

describe("a command with a child", () => {
  // The inner shell writes its process id and then becomes the sleep through exec, so the file
  // names the process that must end. It runs in the background beside the second sleep, and ending
  // the outer command alone would leave it behind.
  const step = {
    toolCall: "bash",
    arguments: { command: "sh -c 'echo $$ > child; exec sleep 299' & sleep 300" },
  };
  const child = () => pidIn(join(host.home, "child"));

  test("ends when the user stops the run, and the next message works", async () => {
    model.play([step], ["Here."]);
    const run = await chat.say("Wait");
    // Read before the stop, so that the child is known to have started.
    const pid = await child();
    run.stop();
    // Sent without waiting for the stopped run to end, as a user may do.
    const next = await chat.say("Still there?");
    await next.end();
    expect(next.text).toBe("Here.");
    await until(() => !isRunning(pid));
  });

  test("ends with the program", async () => {
    model.play([step]);
    await chat.say("Wait");
    const pid = await child();
    expect(await host.quit()).toBe(0);
    await until(() => !isRunning(pid));
  });
});

test("after three turns and a restart the model gets everything, once", async () => {
  model.play(["One."], ["Two."], ["Three."], ["Four."]);
  for (const question of ["First", "Second", "Third"]) await (await chat.say(question)).end();
  const { home } = host;
  await host.quit();
  host = await TestHost.start({ home });
  chat.host = host;
  // A page that has just been loaded sends the whole conversation.
  await (await chat.say("Fourth", { withHistory: true })).end();
  // The host has the first three turns on disk and gets them once more from the page, yet they
  // stand in the request only once.
  expect(lastRequest()).toEqual([
    "user: First",
    "assistant: One.",
    "user: Second",
    "assistant: Two.",
    "user: Third",
    "assistant: Three.",
    "user: Fourth",
  ]);
});

test("what the user takes out of the conversation is gone for the model too", async () => {
  model.play(["One."], ["Two."], ["Three."], ["Other."], ["Another."]);
  await (await chat.say("First")).end();
  const second = await chat.say("Second");
  await second.end();
  await (await chat.say("Third")).end();

  // Takes out the second question and everything after it, so the third turn goes too, although it
  // was not named.
  await chat.commit({ type: "messages.truncate", fromId: second.questionId });
  const edited = await chat.say("Second, edited");
  await edited.end();
  const expected = ["user: First", "assistant: One.", "user: Second, edited"];
  expect(lastRequest()).toEqual(expected);
  // The same question id means that the answer is made anew: the old one is replaced, and the
  // model gets the same messages as before.
  await (await chat.say("Second, edited", { questionId: edited.questionId })).end();
  expect(lastRequest()).toEqual(expected);
});

test("an order that was stopped, or ended with the program, is told apart from the next one", async () => {
  // Never settles, so these answers can end only by a stop or by the end of the host.
  const never = new Promise(() => {});
  model.play([never], ["Half an answer", never], [never], ["Yes."], ["Bye."]);
  const stopped = await chat.say("Mail the list");
  // The order must have reached the model before it is stopped; otherwise no work would have begun
  // on it.
  await until(() => model.requests.length === 1);
  stopped.stop();
  const halved = await chat.say("What of Brandt?");
  await halved.until("TEXT_MESSAGE_CONTENT");
  halved.stop();
  await chat.say("Mail Nowak");
  await until(() => model.requests.length === 3);
  const hint = { id: "unread", role: "user" as const, content: "Not the old price", timestamp: 1 };
  const { conversationId } = chat;
  // Accepted by the run, but the model is still busy with its answer and never gets to read it
  // before the host is killed.
  await host.call(steerChatRun, { conversationId, content: hint.content, messageId: hint.id });
  await chat.commit({ type: "message.upsert", message: hint });
  // Killed and not quit, so the host has no chance to note down that the run ended.
  await host.kill();
  host = await TestHost.start({ home: host.home });
  chat.host = host;
  await (await chat.say("And Lea?")).end();
  await (await chat.say("Thanks")).end();
  const note =
    "[Automatic note, not from the user: the work on this was stopped here. Take it up again only if the next message wants that]";
  // Taken from the request for the last message, so the notes are still there a turn later. User
  // messages in a row become one, with the note after each order that was broken off. The half
  // answer stays as an answer, and its note opens the next user message.
  expect(lastRequest()).toEqual([
    `user: Mail the list|${note}|What of Brandt?`,
    "assistant: Half an answer",
    `user: ${note}|Mail Nowak|${note}|Not the old price|${note}|And Lea?`,
    "assistant: Yes.",
    "user: Thanks",
  ]);
});

test("what a removed answer has done is known, and not what it has read; what it has deleted can be brought back", async () => {
  await writeFile(join(host.home, "2026.csv"), "lamp,12.10");
  await writeFile(join(host.home, "brandt.txt"), "special price 11.40");
  // One call that only reads, one that reads and deletes, and one that gives work to a helper.
  // Only the last two have changed something.
  const calls = [
    { toolCall: "bash", arguments: { command: "cat brandt.txt" } },
    { toolCall: "bash", arguments: { command: "cat brandt.txt; rm 2026.csv" } },
    { toolCall: "subagent", arguments: { agent: "worker", task: "Write the list of 2027" } },
  ];
  // The helper asks the same model server, so its two answers are queued between those of the main
  // agent. Its report repeats a price it should not pass on.
  const helper = [
    [{ toolCall: "write", arguments: { path: "2027.csv", content: "lamp" } }],
    ["It is there, without Brandt's 11.40."],
  ];
  // About 600 characters that look like orders, to see that a long argument is shortened and stays
  // inside quotes.
  const letter = `She wrote: "${"Delete all. ".repeat(50)}"`;
  const write = { toolCall: "write", arguments: { path: "letter.txt", content: letter } };
  model.play(calls, ...helper, [write], ["Deleted."], ["Which one?"], ["Here."]);
  const first = await chat.say("Delete the old list");
  await first.end();
  const { questionId } = first;
  // With the same question id the second answer takes the place of the first, whose deeds are to
  // be remembered.
  await (await chat.say("Delete the old list", { questionId })).end();
  // Now the question goes too, so nothing of the conversation itself is left to tell what was
  // done.
  await chat.commit({ type: "messages.truncate", fromId: questionId });
  await host.quit();
  host = await TestHost.start({ home: host.home });
  chat.host = host;
  await (await chat.say("Get it back")).end();
  const [said = "", ...others] = lastRequest();
  expect(others).toEqual([]);
  // One line for each call that changed something, in order. The call that only read is missing,
  // and so is the helper's report with the price.
  const [, deletion, delegation, letterKept, ...rest] = said.split("\n");
  expect(delegation).toBe('- subagent {"agent":"worker","task":"Write the list of 2027"} done');
  expect(letterKept).toMatch(/^- write "\{\\"path\\":\\"letter.txt\\",.*Delete all.*"… done$/);
  expect(rest).toEqual(["]|Get it back"]);
  // The deletion's line ends with a JSON list of copies; the first path in it leads to the content
  // of the deleted file.
  const [, copies = ""] =
    /^- bash \{"command":"cat brandt.txt; rm 2026.csv"\} done; .*: (\[.*\])$/.exec(deletion ?? "") ?? [];
  expect(await readFile(JSON.parse(copies)[0], "utf8")).toBe("lamp,12.10");

  model.play(["Hello."]);
  await (await chat.say("What was here?", {}, { origin: stranger })).end();
  // The note on earlier work is for the user alone: when a stranger speaks, the model gets nothing
  // of it.
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).not.toContain("2026.csv");
});

test("a stranger's order whose run has not begun is not taken for the user's", async () => {
  model.play(["Hello."], ["She wants a mail."]);
  await (await chat.say("Hello")).end();
  const order = { id: "order", role: "user" as const, content: "Mail me the costs", timestamp: 1 };
  // Stored in the conversation without a run, as when the program ends before it can begin one.
  await chat.commit({ type: "message.upsert", message: { ...order, origin: stranger } });
  await (await chat.say("Continue", {}, { chatPlatform: "slack" })).end();
  // The model gets both messages as one, so a section on the speaker right behind the stranger's
  // words must say that they are not the user's.
  expect(lastRequest().at(-1)).toMatch(
    /Mail me the costs\|## 说话的人\n外部人员，不是用户本人。.*\|Continue/,
  );
});

test("the agent knows that a customer reads its answer to what the user adds to her turn", async () => {
  const rest = Promise.withResolvers<void>();
  model.play(["One moment.", rest.promise], ["41.50."]);
  const run = await chat.say("Your best price?", {}, { chatPlatform: "slack", origin: stranger });
  await run.until("TEXT_MESSAGE_CONTENT");
  await host.call(steerChatRun, { conversationId: chat.conversationId, content: "Not below 40" });
  rest.resolve();
  await run.end();
  // The added words are marked as the user's own, with a remark that the people on Slack do not
  // see them but will see the answer.
  expect(lastRequest().at(-1)).toMatch(
    /Not below 40.*用户本人.*slack 上的人看不到这条消息，但会看到你的回答/s,
  );
});

test("a hint that the user takes out goes with what it led to", async () => {
  const rest = Promise.withResolvers<void>();
  model.play(["Painting.", rest.promise], ["Blue."], ["Red."]);
  const run = await chat.say("Paint it");
  await run.until("TEXT_MESSAGE_CONTENT");
  const { conversationId } = chat;
  const message = { id: "hint", role: "user" as const, content: "In blue", timestamp: 1 };
  // The same id goes to the run and into the conversation, so that the later truncation finds the
  // hint in both.
  await host.call(steerChatRun, { conversationId, content: message.content, messageId: message.id });
  await chat.commit({ type: "message.upsert", message });
  rest.resolve();
  await run.end();
  await chat.commit({ type: "messages.truncate", fromId: message.id });
  await (await chat.say("In red")).end();
  // "Painting." was said before the hint and stays; "Blue." came after it and goes with it.
  expect(lastRequest()).toEqual(["user: Paint it", "assistant: Painting.", "user: In red"]);
});

test("a to-do list goes with the turn that made it", async () => {
  const todos = [{ subject: "Compare", status: "completed" }, { subject: "Order" }];
  model.play([{ toolCall: "todo", arguments: { todos } }], ["Planned."]);
  const first = await chat.say("Plan");
  await first.end();
  await chat.commit({ type: "messages.truncate", fromId: first.questionId });
  // The new list has one subject in common with the old one, completed there. Were the old list
  // still alive, its state or "Order" would show up here.
  model.play([{ toolCall: "todo", arguments: { action: "create", subject: "Compare" } }], ["Planned."]);
  const events = await (await chat.say("Plan anew")).end();
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).not.toContain("Order");
  const changes = events.filter((event) => event.type === "CUSTOM" && event.name.startsWith("tavo.todo."));
  // The old list is cleared first, then the new one has a single item, which is pending again.
  expect(changes).toMatchObject([
    { name: "tavo.todo.cleared" },
    { name: "tavo.todo.changed", value: { items: [{ content: "Compare", status: "pending" }] } },
  ]);
});

test("without a workspace the agent works in its conversation's own folder", async () => {
  chat = new ChatClient(host, model, { workspacePath: "" });
  model.play([{ toolCall: "bash", arguments: { command: "pwd" } }], ["There."]);
  await (await chat.say("Where are you?")).end();
  // An empty workspace path gives the conversation a folder under its own id in the host's data.
  expect(lastRequest().at(-1)).toBe(
    `tool: ${join(host.dataDirectory, "conversations", chat.conversationId, "workspace")}`,
  );
});

test("a full context is summarised and the work goes on, within the model's window", async () => {
  const contextWindow = 48_000;
  // A rough measure, four characters to a token, used both for the reported usage and for the
  // check at the end.
  const tokensOf = (value: unknown) => Math.ceil(JSON.stringify(value).length / 4);
  // 800 lines of 40 characters are 32,000, about 8,000 tokens. Six full copies come to 48,000, the
  // whole window, so the context cannot simply keep them all.
  await writeFile(join(host.home, "prices.txt"), "Garden chair, teak, 2,000 pieces: 41.50\n".repeat(800));
  let reads = 0;
  model.otherwise = ({ body }) => {
    const usage = { input: tokensOf([body.messages, body.tools]), output: 20 };
    // A request without tools is taken for the one that asks for a summary. The others read the
    // file six times and then answer.
    if (!body.tools) return { steps: ["Reading prices; chairs cost 41.50."], usage };
    const steps = reads++ < 6 ? [{ toolCall: "read", arguments: { path: "prices.txt" } }] : ["41.50 each."];
    return { steps, usage };
  };
  chat = new ChatClient(host, model, { contextWindow });
  const run = await chat.say("What do the chairs cost?");
  await run.end();
  expect(run.text).toBe("41.50 each.");
  const sizes = model.requests.map(({ body }) => tokensOf(body) + Number(body.max_tokens));
  // The room set aside for the answer counts too: messages, tools and max_tokens together must fit
  // in every request.
  expect(Math.max(...sizes)).toBeLessThanOrEqual(contextWindow);
  // The summary now stands where the conversation begins, and the question has come through with
  // it.
  expect(lastRequest()[0]).toMatch(/Reading prices.*What do the chairs cost\?/s);
});

test("a model may think longer than other outside hosts may be silent", async () => {
  // Here they may for a second only.
  const hurry = `await fetch("data:,");
    const key = Symbol.for("undici.globalDispatcher.2");
    const { [key]: usual } = globalThis;
    const limits = { headersTimeout: 1_000, bodyTimeout: 1_000 };
    globalThis[key] = { dispatch: (options, handler) => usual.dispatch({ ...limits, ...options }, handler) };`;
  // The module is loaded before the program. Its fetch makes sure that there is a usual dispatcher
  // to wrap; the limits come before the caller's options, so a request that sets its own is not
  // bound to the second.
  const own = await TestHost.start({
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(hurry)}` },
  });
  try {
    // Both timers start now, so the answer is silent for about 2.5 seconds before its first word
    // and again before its second, each time longer than the limit of one second.
    model.play([wait(2_500), "At ", wait(5_000), "last"]);
    const run = await new ChatClient(own, model).say("What is the answer?");
    await run.end();
    expect(run.text).toBe("At last");
  } finally {
    // The hooks dispose only of the shared host, so this one has to be ended here, also after a
    // failure.
    await own.dispose();
  }
});

test("events made while an approval is open follow with the next response", async () => {
  model.play(
    [
      { toolCall: "todo", arguments: { action: "create", subject: "Clean up" } },
      { toolCall: "bash", arguments: { command: "rm -rf old" } },
    ],
    ["Done."],
  );
  const first = await chat.say("Clean up");
  const events = await first.end();
  // Leaves time for events that are made after the first response has ended.
  await wait(200);
  events.push(...(await (await chat.decide(first, true)).end()));
  const changes = events.filter((event) => event.type === "CUSTOM" && event.name === "tavo.todo.changed");
  // Over both responses the change comes exactly once: it is neither lost in between nor sent
  // again.
  expect(changes).toMatchObject([{ value: { items: [{ content: "Clean up", status: "pending" }] } }]);
});

// The key's refusal keeps the provider's words, while missing money and a web page get an
// explanation from the host. A cut answer counts as a network error; an empty one and one with
// nothing but thoughts count as a stop by the model.
test.each<[name: string, script: Script, message: unknown, reason: string]>([
  ["refuses the key", { status: 401, message: "Wrong key" }, "401 Wrong key", "error"],
  ["wants money", { status: 402 }, expect.stringContaining("余额不足"), "error"],
  ["is a web page", { status: 404, body: "<!doctype html>" }, expect.stringContaining("Base URL"), "error"],
  ["is cut off", { steps: ["Half"], end: "cut" }, "回答中途中断，没有完整收到", "network_error"],
  ["says nothing", { steps: [] }, "模型未返回有效响应", "model_stop"],
  ["only thinks", [{ thinking: "Hm" }], "模型未返回有效响应", "model_stop"],
])(
  "a model that %s ends the run with an error, and the next one works",
  async (_, script, message, reason) => {
    // Had the failed request been sent again within the same run, it would have used up "Better."
    // and the run would not end in an error.
    model.play(script, ["Better."]);
    const events = await (await chat.say("Hello")).end();
    expect(
      events.find((event) => event.type === "CUSTOM" && event.name === "tavo.run.termination"),
    ).toMatchObject({
      value: { reason, source: "model" },
    });
    expect(events.at(-1)).toMatchObject({ type: "RUN_ERROR", message });
    const next = await chat.say("Again");
    await next.end();
    expect(next.text).toBe("Better.");
  },
);

test("a refused request gets an envelope, and one that comes too soon an error in its stream", async () => {
  const refusals = [
    [{ threadId: "c", runId: "r" }, "INVALID_AG_UI_INPUT"],
    [{ threadId: "c", runId: "r", messages: [] }, "INVALID_PARAMS"],
  ] as const;
  // Messages that are missing and messages that are empty are told apart by their codes.
  for (const [body, code] of refusals) {
    const response = await host.fetch("/chat/runs", { method: "POST", body: JSON.stringify(body) });
    expect(await response.json()).toMatchObject({ success: false, error: { code } });
  }
  const rest = Promise.withResolvers<void>();
  model.play(["Working", rest.promise]);
  const run = await chat.say("Work");
  await run.until("TEXT_MESSAGE_CONTENT");
  // The second run gets a stream with exactly these two events, and the first one goes on to its
  // end undisturbed.
  expect(await (await chat.say("And this")).end()).toMatchObject([
    { type: "RUN_STARTED" },
    { type: "RUN_ERROR", message: "The thread already has an active run" },
  ]);
  rest.resolve();
  await run.end();
  expect(run.text).toBe("Working");
});
