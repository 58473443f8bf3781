import { spawn } from "node:child_process";
import { once } from "node:events";
import { appendFile, mkdtemp, readdir, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ScriptedModel } from "../../e2e/support/ScriptedModel.ts";
import { EMPTY_USAGE } from "../models/types.ts";
import type { AgentSession } from "./AgentSession.ts";
import { createSession } from "./createSession.ts";
import { RecentSessions } from "./RecentSessions.ts";
import { SessionStore } from "./SessionStore.ts";

let folder: string;
let model: ScriptedModel;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "session-files-"));
  model = new ScriptedModel();
  model.otherwise = () => ["Yes"];
});

afterEach(() => rm(folder, { recursive: true, maxRetries: 5 }));

async function reopen(cwd = folder): Promise<AgentSession> {
  const store = await new RecentSessions().continueLatest(cwd, folder);
  return createSession({ store, model: model.model, stream: model.stream, shellPath: undefined });
}

/** What the model got with its latest request, without the parts that are no text. */
function latestRequest(): string[] {
  const { messages = [] } = model.requests.at(-1) ?? {};
  return messages.map(({ role, content }) => {
    const parts = typeof content === "string" ? [{ type: "text" as const, text: content }] : content;
    return `${role}: ${parts.map((part) => (part.type === "text" ? part.text : part.type)).join("|")}`;
  });
}

test("after a kill in the middle of a call the model still gets everything once", async () => {
  const script = `
    import { createSession } from ${JSON.stringify(import.meta.resolve("./createSession.ts"))};
    import { RecentSessions } from ${JSON.stringify(import.meta.resolve("./RecentSessions.ts"))};
    import { ScriptedModel } from ${JSON.stringify(import.meta.resolve("../../e2e/support/ScriptedModel.ts"))};
    const model = new ScriptedModel();
    model.play(["One."], ["Two."], ["Wait", { toolCall: "bash", arguments: { command: "sleep 5" } }]);
    for (const text of ["1", "2", "3"]) {
      const store = await new RecentSessions().continueLatest(process.argv[1], process.argv[1]);
      const session = await createSession({ store, model: model.model, stream: model.stream });
      session.subscribe((event) => event.type === "tool_execution_start" && process.stdout.write("called"));
      await session.prompt(text);
    }`;
  const child = spawn(process.execPath, ["--input-type=module-typescript", "-e", script, folder]);
  await once(child.stdout, "data");
  child.kill("SIGKILL");
  await once(child, "exit");

  await (await reopen()).prompt("4");
  // The second opening must see the same messages as the first.
  await (await reopen()).prompt("5");
  expect(latestRequest()).toEqual([
    "user: 1",
    "assistant: One.",
    "user: 2",
    "assistant: Two.",
    "user: 3",
    "assistant: Wait|toolCall",
    expect.stringMatching(/^toolResult: The program ended/),
    "user: 4",
    "assistant: Yes",
    "user: 5",
  ]);
});

test("a line that a crash cut off costs no other entry", async () => {
  await (await reopen()).prompt("1");
  const [name = ""] = await readdir(folder);
  await appendFile(join(folder, name), '{"id":"x","type":"message","mess');
  await (await reopen()).prompt("2");
  await (await reopen()).prompt("3");
  expect(latestRequest()).toEqual(["user: 1", "assistant: Yes", "user: 2", "assistant: Yes", "user: 3"]);
});

test("the newest session goes on, in the folder that the caller works in now", async () => {
  const old = SessionStore.create("/old", folder);
  old.add({ type: "message", message: { role: "user", content: "old", timestamp: 1 } });
  const newer = SessionStore.create("/new", folder);
  newer.add({ type: "message", message: { role: "user", content: "new", timestamp: 1 } });
  await utimes(old.file as string, 1, 1);
  await writeFile(join(folder, "usage.json"), "{}");
  const store = await new RecentSessions().continueLatest("/other", folder);
  expect([store.file, store.id, store.cwd]).toEqual([newer.file, newer.id, "/other"]);
  expect((await SessionStore.open(newer.file as string)).cwd).toBe("/new");
});

test("a session that is still in memory goes on there, unless another program has written to its file", async () => {
  const sessions = new RecentSessions();
  const texts = (store: SessionStore) => store.history.messages.map(({ message }) => message.content);
  const say = (store: SessionStore, content: string) =>
    store.add({ type: "message", message: { role: "user", content, timestamp: 1 } });
  const first = await sessions.continueLatest("/old", folder);
  say(first, "一");
  const second = await sessions.continueLatest("/new", folder);
  say(second, "2");
  expect([second === first, second.cwd]).toEqual([true, "/new"]);
  say(await SessionStore.open(second.file as string), "from elsewhere");
  const third = await sessions.continueLatest("/new", folder);
  say(third, "4");
  expect(texts(third)).toEqual(["一", "2", "from elsewhere", "4"]);
  expect(texts(await new RecentSessions().continueLatest("/new", folder))).toEqual(texts(third));
});

test("a picture that vendors refuse, from an earlier version's file, no longer ends the conversation", async () => {
  const create = { width: 1000, height: 9000, channels: 3, background: "white" } as const;
  const picture = await sharp({ create }).png().toBuffer();
  const content = [{ type: "image" as const, data: picture.toString("base64"), mimeType: "image/png" }];
  SessionStore.create(folder, folder).add({
    type: "message",
    message: { role: "user", content, timestamp: 1 },
  });
  await (await reopen()).prompt("And now?");
  expect(latestRequest()).toEqual([
    expect.stringMatching(/^user: \[One long picture.*(\|image){9}\|And now\?$/),
  ]);
});

test("turns that the user removed are gone for the model, also after reopening", async () => {
  const session = await reopen();
  session.markTurn("a");
  await session.seed([{ role: "user", content: "seeded", timestamp: 1 }]);
  for (const turn of ["b", "c"]) {
    session.markTurn(turn);
    await session.prompt(turn);
  }
  session.keepTurns(new Set(["a", "c"]));
  await session.prompt("d");
  const expected = ["user: seeded|c", "assistant: Yes", "user: d"];
  expect(latestRequest()).toEqual(expected);
  await (await reopen()).prompt("e");
  expect(latestRequest()).toEqual([...expected, "assistant: Yes", "user: e"]);
});

test("a summary that ends with an interrupted call goes with its turn, also after reopening", async () => {
  model.play([{ toolCall: "ls" }]);
  const session = await reopen();
  session.markTurn("a");
  await session.prompt("a");
  const [name = ""] = await readdir(folder);
  const file = join(folder, name);
  const lines = (await readFile(file, "utf8")).trimEnd().split("\n");
  // As if the program had ended during the call.
  await writeFile(file, `${lines.slice(0, -2).join("\n")}\n`);

  const store = await SessionStore.open(file);
  const last = store.history.messages.at(-1);
  expect(last?.message.role).toBe("toolResult");
  store.add({ type: "compaction", summary: "About a", coveredUntil: last?.id ?? "", usage: EMPTY_USAGE });
  store.add({ type: "removal", turns: ["a"] });
  expect(store.history.remembered).toEqual({ recent: [] });
  expect((await SessionStore.open(file)).history.remembered).toEqual({ recent: [] });
});

test("entries carry what token histories read", async () => {
  const usage = { input: 7, output: 3, cacheRead: 2, cacheWrite: 1, totalTokens: 13 };
  model.play({ steps: ["Hi"], usage });
  const session = await reopen();
  await session.prompt("Hello");
  const [name = ""] = await readdir(folder);
  const entries = (await readFile(join(folder, name), "utf8"))
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
  expect(new Set(entries.map(({ id }) => id)).size).toBe(entries.length);
  expect(entries.at(-1)).toMatchObject({
    type: "message",
    timestamp: expect.any(Number),
    message: { role: "assistant", model: "scripted", usage },
  });
  expect((await reopen()).getSessionStats().tokens).toEqual({
    input: 7,
    output: 3,
    cacheRead: 2,
    cacheWrite: 1,
    total: 13,
  });
});
