// Measures how a page uses stored conversations: saving messages, loading a page of them, opening a long history.
import { mkdirSync, writeFileSync } from "node:fs";
import { type FileHandle, open, readFile } from "node:fs/promises";
import { Agent, request } from "node:http";
import { join } from "node:path";
import { TestHost } from "../e2e/support/TestHost.ts";
import { compare } from "./support/compare.ts";

/** So few that no conversation's journal becomes long enough to be compacted during the measurement. */
const BURSTS = 5;
const COMMITS = 100;
const PAGES = 80;
const TURNS = 24;

const host = await TestHost.start();
const conversations = join(host.dataDirectory, "conversations");
mkdirSync(conversations, { recursive: true });
const agent = new Agent({ keepAlive: true });
const plainFiles: FileHandle[] = [];
let lastId = 0;
let lastWriter = 0;

function message(length: number) {
  const id = `m${++lastId}`;
  return {
    id,
    role: "assistant",
    content: "Ein Angebot 报价 ".repeat(length / 16),
    timestamp: 0,
    loopId: id,
  };
}

function call(method: string, path: string, body?: string, base = host.apiBase): Promise<void> {
  const headers = { "x-tavoagent-token": host.apiToken, "content-type": "application/json" };
  return new Promise((resolve, reject) => {
    const sent = request(base + path, { method, agent, headers }, (response) => {
      response.resume().on("end", () => {
        if (response.statusCode === 200) resolve();
        else reject(new Error(`${method} ${path} answered ${response.statusCode}`));
      });
    });
    sent.on("error", reject).end(body);
  });
}

type Write = () => Promise<unknown>;

/** Milliseconds for the fastest of several bursts. The slower ones were held up by other work of the machine. */
async function fastest(burst: () => Promise<unknown>): Promise<number> {
  let best = Number.POSITIVE_INFINITY;
  for (let count = 0; count < BURSTS; count++) {
    const start = performance.now();
    await burst();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}

/** Writes per second with `writers` writers, each of which has `underWay` writes running at a time. */
async function rate(writers: number, makeWriter: () => Promise<Write>, underWay = 1): Promise<number> {
  const writes = await Promise.all(Array.from({ length: writers }, makeWriter));
  const writeAll = writes.flatMap((write) =>
    Array.from({ length: underWay }, () => async () => {
      for (let count = 0; count < COMMITS / underWay; count++) await write();
    }),
  );
  const time = await fastest(() => Promise.all(writeAll.map((start) => start())));
  return (writers * COMMITS * 1000) / time;
}

function newEvent(length: number) {
  const added = message(length);
  return { eventId: `e-${added.id}`, type: "message.upsert", message: added };
}

/** Returns a function that saves a message to a new conversation through the host. */
async function committer(): Promise<Write> {
  const path = `/conversations/writer-${++lastWriter}/events`;
  const bodies = Array.from({ length: BURSTS * COMMITS + 1 }, () =>
    JSON.stringify({ events: [newEvent(1600)] }),
  );
  const commit = () => call("POST", path, bodies.pop());
  await commit();
  return commit;
}

/** Returns a function that appends a message to a plain file, in the form in which the host stores it. */
async function appender(): Promise<Write> {
  const file = await open(join(conversations, `plain-${++lastWriter}`), "a");
  plainFiles.push(file);
  const line = Buffer.from(storedLine(newEvent(1600)));
  const append = async () => {
    await file.write(line);
    await file.sync();
  };
  await append();
  return append;
}

function storedLine(event: object): string {
  return `${JSON.stringify({ ...event, version: 1, committedAt: Date.now() })}\n`;
}

/** Writes a conversation's journal as it looks some time after a compaction: a snapshot and 400 later events. */
function history(id: string, count: number, length: number): string {
  const messages = Array.from({ length: count }, () => message(length));
  const snapshot = {
    version: 1,
    type: "conversation.snapshot",
    revision: count,
    messages,
    eventIds: messages.map(({ id }) => `e-${id}`),
  };
  const later = Array.from({ length: 400 }, () => storedLine(newEvent(length)));
  const path = join(conversations, id, "events.jsonl");
  mkdirSync(join(conversations, id), { recursive: true });
  writeFileSync(path, `${JSON.stringify(snapshot)}\n${later.join("")}`);
  return path;
}

function timeForPages(id: string): Promise<number> {
  return fastest(async () => {
    for (let count = 0; count < PAGES; count++) {
      await call("GET", `/conversations/${id}/messages?maxTurns=${TURNS}`);
    }
  });
}

try {
  history("short", 100, 800);
  history("long", 10_000, 800);
  await compare({
    name: "a page of 10,000 messages beside one of 100",
    atMost: 1.1,
    product: () => timeForPages("long"),
    baseline: () => timeForPages("short"),
  });

  let opened = 0;
  const sample = history("sample", 3600, 1600);
  /** Keeps the parsed lines, as the host does, because allocating new memory takes time too. */
  const kept: unknown[] = [];
  await compare({
    name: "opening a history of 6 MiB",
    atMost: 1.5,
    product: () => {
      const ids = Array.from({ length: BURSTS }, () => `opened-${++opened}`);
      for (const id of ids) history(id, 3600, 1600);
      return fastest(() => call("GET", `/conversations/${ids.pop()}/messages`));
    },
    baseline: () =>
      fastest(async () => {
        const lines = (await readFile(sample, "utf8")).split("\n");
        for (const line of lines) if (line !== "") kept.push(JSON.parse(line));
      }),
  });

  // Ten writes at a time: with only one, a fast disk would be idle while the next request is on its way.
  await compare({
    name: "commits a second to one conversation",
    atLeast: 0.8,
    product: () => rate(1, committer, 10),
    baseline: () => rate(1, appender),
  });
  await compare({
    name: "commits a second to 16 conversations at once",
    atLeast: 0.8,
    product: () => rate(16, committer),
    baseline: () => rate(16, appender),
  });
} finally {
  agent.destroy();
  for (const file of plainFiles) await file.close();
  await host.dispose();
}
