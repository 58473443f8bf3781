/*
 * Checks against real files in a temporary folder that conversation histories survive damage,
 * foreign changes, failed writes and restarts. Tests put bytes into the journal of conversation
 * `c` themselves or commit events, then call `restart` and compare what a new instance reads from
 * the same folder. The small builders produce messages, events and file lines whose ids derive
 * from one another, so expectations can be written as lists of ids. The variables below are shared
 * by all tests, so the tests must run one after another.
 */
import { execFileSync } from "node:child_process";
import {
  constants,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import type { ChatMessage, ConversationJournalEvent } from "../../../shared/conversation.ts";
import { type Conversations, createConversations } from "../createConversations.ts";
import { ProjectRegistryRepository } from "../projects/ProjectRegistryRepository.ts";

let home: string;
let journalPath: string;
/**
 * Ids of the conversations that count as running. Tests assign a new array in the middle of a test
 * to end a run.
 */
let running: string[];
/**
 * The instance started last. It is not reset between tests, so the first `restart` of the next
 * test calls `stop` on it once more, after `afterEach` has already done so.
 */
let conversations: Conversations | undefined;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tavo-journal-"));
  journalPath = join(home, "conversations", "c", "events.jsonl");
  // Several tests write the journal before any instance exists, so its folder must be there
  // already.
  mkdirSync(join(home, "conversations", "c"), { recursive: true });
  running = [];
});
afterEach(async () => {
  // Stop first: the journal keeps its file open between appends, and the folder is about to be
  // deleted.
  await conversations?.stop?.();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** The journals as the next start of the host finds them. */
async function restart(): Promise<Conversations["journal"]> {
  // The former instance ends before the next one is created, so what the next one knows can come
  // only from the disk.
  await conversations?.stop?.();
  conversations = createConversations({
    dataDirectory: home,
    homeStateDirectory: join(home, ".tavo"),
    projects: new ProjectRegistryRepository(join(home, ".tavo", "projects.json")),
    // Looks up the variable at each call, so a later assignment to `running` takes effect without
    // a restart.
    isConversationRunning: (id) => running.includes(id),
  });
  return conversations.journal;
}

const message = (id: string, content = `Text of ${id}`, loopId?: string): ChatMessage => ({
  id,
  role: "user",
  content,
  timestamp: 1,
  ...(loopId && { loopId }),
});
/**
 * The event id follows from the message id: two calls with the same id give the same event, which
 * the journal stores once. A test that wants to store a message again must override `eventId`.
 */
const upsert = (id: string, content?: string, loopId?: string): ConversationJournalEvent => ({
  eventId: `e-${id}`,
  type: "message.upsert",
  message: message(id, content, loopId),
});
const upserts = (count: number, name: string) =>
  Array.from({ length: count }, (_, number) => upsert(`${name}${number}`));
/**
 * One event in its stored form. Without `version: 1`, `isStoredEvent` would reject it.
 */
const line = (id: string, content?: string) =>
  `${JSON.stringify({ ...upsert(id, content), version: 1, committedAt: 1 })}\n`;
const snapshot = (...ids: string[]) =>
  `${JSON.stringify({
    version: 1,
    type: "conversation.snapshot",
    revision: ids.length,
    messages: ids.map((id) => message(id)),
    eventIds: ids.map((id) => `e-${id}`),
  })}\n`;

/**
 * Messages without a loop id are a turn each, and a page has at most 100 turns, so this shows no
 * more than the last 100 messages. Tests with longer histories take their ids from `load`. Each
 * call also replaces `conversations`.
 */
async function historyAfterRestart() {
  const { messages, unreadableLines } = await (await restart()).page("c", undefined, 100);
  return { ids: messages.map(({ id }) => id), unreadableLines };
}

describe("whatever has happened to the file, the next messages are kept, and so is what could not be read", () => {
  // Counts bytes from the end. Cutting 1 removes just the line feed, so message 2 is still
  // complete; cutting 20 leaves the third line as unfinished JSON, which is dropped without
  // counting as unreadable.
  const cut = (text: string, bytes: number) => Buffer.from(text).subarray(0, -bytes);
  test.each<[situation: string, file: string | Uint8Array, ids: string[], unreadableLines: number]>([
    ["a last line cut short", cut(line("1") + line("2") + line("3"), 20), ["1", "2"], 0],
    ["a last line cut inside a character", cut(line("1") + line("2", "报价"), 32), ["1"], 0],
    ["a last line without its line feed", cut(line("1") + line("2"), 1), ["1", "2"], 0],
    ["a damaged line in the middle", `${line("1")}{"eventId":"e-2\n${line("3")}`, ["1", "3"], 1],
    ["an event that says nothing", `${line("1")}{"version":1,"eventId":"x"}\n${line("3")}`, ["1", "3"], 1],
    ["a damaged snapshot", `${snapshot("1", "2").replace("{", "")}${line("3")}`, ["1", "2", "3"], 1],
    ["separators that are no line ends", line("1", "a\u2028b\u2029c") + line("2"), ["1", "2"], 0],
    ["line ends of Windows", (line("1") + line("2")).replaceAll("\n", "\r\n"), ["1", "2"], 0],
  ])("%s", async (_, file, ids, unreadableLines) => {
    writeFileSync(journalPath, file);
    expect(await historyAfterRestart()).toEqual({ ids, unreadableLines });
    await conversations?.journal.commit("c", [upsert("new")]);
    // Read from the disk again: the new event must not have been joined to an unfinished last
    // line, and a damaged line must still be in the file and be counted.
    expect(await historyAfterRestart()).toEqual({ ids: [...ids, "new"], unreadableLines });

    // Taken while the damaged line is still in the file, to compare with the copy that the
    // compaction leaves.
    const damaged = readFileSync(journalPath);
    // So many that a snapshot takes the file's place.
    await conversations?.journal.commit("c", upserts(512, "later"));
    expect((await historyAfterRestart()).unreadableLines).toBe(0);
    const { messages } = await (await restart()).load("c");
    expect(messages.slice(0, -512).map(({ id }) => id)).toEqual([...ids, "new"]);
    // No case has more than one unreadable line, so that number is also the number of copies
    // expected: one for a damaged file, none for a sound one.
    const copies = readdirSync(dirname(journalPath)).filter((name) => name.includes("damaged"));
    expect(copies).toHaveLength(unreadableLines);
    for (const name of copies) {
      const copy = readFileSync(join(dirname(journalPath), name));
      // Compares only the beginning, so the copy may also hold what was appended after `damaged`
      // was read.
      expect(copy.subarray(0, damaged.length)).toEqual(damaged);
    }
  });

  test("a snapshot that contradicts itself is left alone until somebody mends it", async () => {
    const file = line("1") + snapshot("2");
    writeFileSync(journalPath, file);
    const journal = await restart();
    await expect(journal.load("c")).rejects.toThrow("Invalid conversation snapshot");
    await expect(journal.commit("c", [upsert("3")])).rejects.toThrow("Invalid conversation snapshot");
    // Neither the failed load nor the refused commit may have changed a byte, or there would be
    // nothing left to mend.
    expect(readFileSync(journalPath, "utf8")).toBe(file);
    writeFileSync(journalPath, snapshot("2"));
    // The same instance goes on without a restart, so the earlier failure must not be remembered.
    // The snapshot's revision is 1, and the new event makes it 2.
    expect(await journal.commit("c", [upsert("3")])).toEqual({ revision: 2, accepted: 1 });
  });
});

test("messages longer than what is read at once come back whole", async () => {
  const lengths = [10, 17, 0];
  // Each message repeats its own digit, so mixed-up pieces would show. The last one is empty,
  // which must not be taken for a missing message.
  const contents = lengths.map((megabytes, number) => `${number}`.repeat(megabytes * 1_000_000));
  writeFileSync(journalPath, contents.map((content, number) => line(`${number}`, content)).join(""));
  const { messages } = await (await restart()).load("c");
  expect(messages.map(({ content }) => content.length)).toEqual(contents.map(({ length }) => length));
  // Compared to a single boolean, so that a failure does not print millions of characters.
  expect(messages.every(({ content }, number) => content === contents[number])).toBe(true);
});

test("what another program has made of the file is kept, and so is what was stored before it was deleted", async () => {
  const journal = await restart();
  await journal.commit("c", [upsert("1")]);
  const restored = `${journalPath}.restored`;
  writeFileSync(restored, readFileSync(journalPath, "utf8") + line("restored"));
  // The rename puts another file at the path, while the journal may still hold the old one open.
  // An append through that handle would be lost with the old file.
  renameSync(restored, journalPath);
  await journal.commit("c", [upsert("2")]);
  expect(await historyAfterRestart()).toEqual({ ids: ["1", "restored", "2"], unreadableLines: 0 });

  // The last restart made a new instance. Loading gives it the history before the file disappears,
  // since afterwards there is nothing to read it from.
  await conversations?.journal.load("c");
  rmSync(journalPath);
  await conversations?.journal.commit("c", [upsert("3")]);
  expect(await historyAfterRestart()).toEqual({ ids: ["1", "restored", "2", "3"], unreadableLines: 0 });
});

test.each([
  ["zeros", Buffer.alloc(4096)],
  ["foreign text", Buffer.from('\n{"id":"x\\", [}, 灯具 "'.repeat(200)).subarray(0, 4096)],
])("a block of %s in a compacted history costs only the messages that it hits", async (_, block) => {
  // Each message takes about 295 bytes in the file, so a block of 4096 bytes hits at most 15 of
  // them, well within the 20 that the test allows to be lost. Quotes and braces in the content
  // must not be mistaken for the bounds of a message.
  const messages = Array.from({ length: 600 }, (_, number) => message(`m${number}`, 'A "text" {'.repeat(20)));
  const snapshot = { version: 1, type: "conversation.snapshot", revision: 600, messages, eventIds: ["e"] };
  const bytes = Buffer.from(`${JSON.stringify(snapshot)}\n${line("later")}`);
  block.copy(bytes, 81_920);
  writeFileSync(journalPath, bytes);
  expect((await historyAfterRestart()).unreadableLines).toBeGreaterThan(0);
  const ids = (await (await restart()).load("c")).messages.map(({ id }) => id);
  expect(ids.length).toBeGreaterThan(580);
  // The first and last message of the snapshot and the event on the line after it lie outside the
  // block and must survive.
  expect([ids[0], ids.at(-2), ids.at(-1)]).toEqual(["m0", "m599", "later"]);
});

const onLinux = process.platform === "linux";
test.runIf(onLinux)(
  "a write that a full disk cuts off leaves nothing behind, and can be repeated",
  async () => {
    const journal = await restart();
    await journal.commit("c", [upsert("1")]);
    const stored = readFileSync(journalPath);
    // The system cuts a write off at this size, as a full disk does.
    const limitFileSize = (bytes: number | "unlimited") =>
      execFileSync("prlimit", [`--pid=${process.pid}`, `--fsize=${bytes}:unlimited`]);
    const long = upsert("2", "x".repeat(100_000));
    // Leaves room for 10,000 of more than 100,000 bytes, so the append fails after a part has been
    // written.
    limitFileSize(stored.length + 10_000);
    try {
      await expect(journal.commit("c", [long])).rejects.toThrow("EFBIG");
    } finally {
      // The limit holds for the whole test process; if it stayed, later writes would fail too.
      limitFileSize("unlimited");
    }
    // Checked before the next commit, so the failed append itself must have removed its part.
    expect(readFileSync(journalPath)).toEqual(stored);
    // The failed event must not count as already stored, or repeating it would be ignored and lose
    // the message.
    expect(await journal.commit("c", [long, upsert("3")])).toEqual({ revision: 3, accepted: 2 });
    expect(await historyAfterRestart()).toEqual({ ids: ["1", "2", "3"], unreadableLines: 0 });
  },
);

test.runIf(onLinux)("the journal is written through to the disk", async () => {
  // The search below finds the file only because the journal keeps it open after the append.
  await (await restart()).commit("c", [upsert("1")]);
  // No test can cut the power; the system tells how it treats the open file.
  const open = readdirSync("/proc/self/fd").find(
    (number) =>
      existsSync(`/proc/self/fd/${number}`) && readlinkSync(`/proc/self/fd/${number}`) === journalPath,
  );
  const [, flags = ""] = /flags:\s*(\d+)/.exec(readFileSync(`/proc/self/fdinfo/${open}`, "utf8")) ?? [];
  // The system gives the flags as an octal number. If the file was not found, the read above has
  // already thrown.
  expect(Number.parseInt(flags, 8) & constants.O_DSYNC).not.toBe(0);
});

test("an event that is sent again is stored once, also after a compaction and a restart", async () => {
  const journal = await restart();
  const events = upserts(512, "m");
  const gone: ConversationJournalEvent = { eventId: "gone", type: "message.delete", messageId: "m1" };
  // Three of the four events count: the repeated `gone` does not, but the first one does, although
  // there is no `m1` yet to delete.
  expect(await journal.commit("c", [gone, gone, ...events.slice(0, 2)])).toEqual({
    revision: 3,
    accepted: 3,
  });
  // Deletes `m1` under a new event id, then sends its old upsert again, which must not bring it
  // back. With `m2` to `m511` that makes 3 + 1 + 510 = 514 events.
  await journal.commit("c", [{ ...gone, eventId: "again" }, ...events.slice(1)]);
  expect(readFileSync(journalPath, "utf8")).toMatch(/^{"version":1,"type":"conversation.snapshot"[^\n]+\n$/);
  for (const next of [journal, await restart()]) {
    expect(await next.commit("c", [gone, ...events.slice(0, 100)])).toEqual({ revision: 514, accepted: 0 });
  }
  const stored = (await conversations?.journal.load("c"))?.messages.map(({ id }) => id);
  expect([stored?.includes("m0"), stored?.includes("m1")]).toEqual([true, false]);
});

test("of commits that wait together each gets its own answer, and none overtakes a removal", async () => {
  const journal = await restart();
  // Has no `message`, so `eventFault` refuses it.
  const unsound = { eventId: "unsound", type: "message.upsert" } as ConversationJournalEvent;
  const answers = await Promise.allSettled([
    journal.commit("c", [upsert("1")]),
    journal.commit("c", [upsert("2"), unsound]),
    journal.commit("c", [upsert("1"), upsert("3")]),
    journal.load("c"),
    journal.remove("c"),
    journal.commit("c", [upsert("4")]),
    journal.commit("c", [unsound]),
    journal.commit("c", [upsert("1")]),
  ]);
  // A commit with one bad event is refused whole: message 2 is sound but missing from the load.
  // After the removal the revision starts again at 1, and the event of message 1 is accepted anew,
  // because its id was forgotten with the conversation.
  expect(answers).toMatchObject([
    { value: { revision: 1, accepted: 1 } },
    { reason: { eventIndex: 1 } },
    { value: { revision: 2, accepted: 1 } },
    { value: { revision: 2, messages: [{ id: "1" }, { id: "3" }] } },
    { status: "fulfilled" },
    { value: { revision: 1, accepted: 1 } },
    { reason: { eventIndex: 0 } },
    { value: { revision: 2, accepted: 1 } },
  ]);
  expect(await historyAfterRestart()).toEqual({ ids: ["4", "1"], unreadableLines: 0 });
});

test("a running conversation is compacted when its run has ended", async () => {
  running = ["c"];
  const journal = await restart();
  for (const name of ["a", "b"]) await journal.commit("c", upserts(400, name));
  await journal.releaseIdle("c");
  // The text ends with a line feed, so `split` gives one empty piece too many.
  const lines = () => readFileSync(journalPath, "utf8").split("\n").length - 1;
  expect(lines()).toBe(800);
  running = [];
  await journal.releaseIdle("c");
  expect(lines()).toBe(1);
});

test("an answer that is stored again and again while it runs does not fill the disk", async () => {
  running = ["c"];
  const journal = await restart();
  const content = "x".repeat(8 * 1024 * 1024);
  for (let step = 0; step < 9; step++) {
    // Each step needs its own event id, or all but the first would be ignored as repetitions.
    await journal.commit("c", [{ ...upsert("a", content), eventId: `step-${step}` }]);
  }
  // Nine steps of 8 MiB would make 72 MiB; staying below 24 MiB requires compaction even while the
  // conversation runs.
  expect(statSync(journalPath).size).toBeLessThan(3 * content.length);
  expect((await journal.load("c")).messages).toEqual([message("a", content)]);
});

test("of many conversations sixteen stay in memory, and all that run", async () => {
  const ids = Array.from({ length: 40 }, (_, number) => `c${number}`);
  running = ids.slice(0, 20);
  const journal = await restart();
  await Promise.all(ids.map((id) => journal.commit(id, [upsert(id)])));
  // Twenty are running, more than the sixteen otherwise kept, and none of them may be dropped.
  expect(journal.getCacheStats().conversations).toBe(20);
  running = [];
  for (const id of ids) expect((await journal.load(id)).messages).toEqual([message(id)]);
  expect(journal.getCacheStats().conversations).toBe(16);
});

describe("pages", () => {
  // Three turns, not two: the second `A` run is separate from the first because `B` lies between
  // them.
  const loops = ["A", "A", "B", "B", "A", "A"];
  // Both numbers are cut to integers and then limited: 0.5 turns become 0 and then 1, giving
  // messages 4 and 5, and offset 2.7 becomes 2. Offset 3 falls inside the `B` run, so that page
  // has only message 2.
  test.each<[beforeOffset: number | undefined, maxTurns: number | undefined, from: number, to: number]>([
    [undefined, undefined, 0, 6],
    [undefined, 2, 2, 6],
    [undefined, 0.5, 4, 6],
    [2.7, 500, 0, 2],
    [99, 1, 4, 6],
    [3, 1, 2, 3],
  ])("before %s at most %s turns", async (beforeOffset, maxTurns, from, to) => {
    const journal = await restart();
    await journal.commit(
      "c",
      loops.map((loop, number) => upsert(`${number}`, "", loop)),
    );
    const { messages, ...page } = await journal.page("c", beforeOffset, maxTurns);
    expect(messages.map(({ id }) => Number(id))).toEqual(loops.map((_, number) => number).slice(from, to));
    // `beforeOffset` is the index of the page's first message, so it can be passed on as it is to
    // get the page before.
    expect(page).toMatchObject({ beforeOffset: from, hasMore: from > 0 });
  });

  test("there is none before the first message", async () => {
    const journal = await restart();
    await journal.commit("c", [upsert("1")]);
    const none = { messages: [], beforeOffset: null, hasMore: false };
    expect(await journal.page("c", 0)).toMatchObject(none);
    expect(await journal.page("other")).toMatchObject(none);
  });
});

describe("with a conversation goes the folder that was made for it", () => {
  // `reclaim` gives up on a path that `isAutoCreatedScratchWorkspace` rejects, so the last case
  // passes only with a name it accepts.
  const name = "2026-01-31-09-05-07";
  test.each<[situation: string, prepare: (folder: string) => unknown, stays: boolean]>([
    ["unless a file lies in it", (folder) => writeFileSync(join(folder, "empty", "a.txt"), ""), true],
    ["unless another conversation uses it", (folder) => storeIndex({ c: folder, other: `${folder}/` }), true],
    ["unless a project uses it", (folder) => storeProjects(folder), true],
    ["when it holds nothing but folders", () => {}, false],
  ])("%s", async (_, prepare, stays) => {
    const folder = join(home, ".tavo", "workspace", name);
    mkdirSync(join(folder, "empty"), { recursive: true });
    storeIndex({ c: folder });
    // Runs after `storeIndex`, because one case replaces that index, and before the start, so that
    // the instance finds everything on the disk. That case adds a slash to the path, which must
    // still count as the same folder.
    prepare(folder);
    const journal = await restart();
    await journal.commit("c", [upsert("1")]);
    await journal.remove("c");
    // The journal's own folder goes in every case; only the working folder depends on the
    // situation.
    expect(existsSync(dirname(journalPath))).toBe(false);
    expect(existsSync(folder)).toBe(stays);
    const { entries } = JSON.parse(readFileSync(join(home, "conversations", "index.json"), "utf8"));
    expect(entries).not.toHaveProperty("c");
  });

  // Writes the whole index anew, so a second call must name `c` again.
  function storeIndex(workspaces: Record<string, string>): void {
    const entries = Object.entries(workspaces).map(([id, workspacePath]) => [id, { id, workspacePath }]);
    const index = { version: 1, entries: Object.fromEntries(entries) };
    writeFileSync(join(home, "conversations", "index.json"), JSON.stringify(index));
  }

  function storeProjects(workspacePath: string): void {
    const projects = [{ id: "p", name: "Project", workspacePath }];
    writeFileSync(join(home, ".tavo", "projects.json"), JSON.stringify(projects));
  }
});
