// Conversations as a page uses them: saving messages, turning to a page, opening a long history.
import { mkdirSync, writeFileSync } from "node:fs";
import { type FileHandle, open, readFile } from "node:fs/promises";
import { Agent, request } from "node:http";
import { join } from "node:path";
import { TestHost } from "../e2e/support/TestHost.ts";
import { compare } from "./support/compare.ts";

/** All bursts together write too little to one conversation for a compaction. */
const BURSTS = 5;
const COMMITS = 100;
const PAGES = 400;
const TURNS = 24;

const host = await TestHost.start();
const conversations = join(host.dataDirectory, "conversations");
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

function call(method: string, path: string, body?: unknown): Promise<void> {
  const headers = { "x-tavoagent-token": host.apiToken, "content-type": "application/json" };
  return new Promise((resolve, reject) => {
    const sent = request(`${host.apiBase}${path}`, { method, agent, headers }, (response) => {
      response.resume().on("end", () => {
        if (response.statusCode === 200) resolve();
        else reject(new Error(`${method} ${path} answered ${response.statusCode}`));
      });
    });
    sent.on("error", reject).end(body === undefined ? undefined : JSON.stringify(body));
  });
}

type Write = () => Promise<unknown>;

/**
 * Commits or appends a second, for `writers` that each wait for one write before the next. The best of several
 * bursts: whatever else the machine does only slows them.
 */
async function rate(writers: number, makeWriter: () => Promise<Write>): Promise<number> {
  const writes = await Promise.all(Array.from({ length: writers }, makeWriter));
  let best = 0;
  for (let burst = 0; burst < BURSTS; burst++) {
    const start = performance.now();
    await Promise.all(
      writes.map(async (write) => {
        for (let count = 0; count < COMMITS; count++) await write();
      }),
    );
    best = Math.max(best, (writers * COMMITS * 1000) / (performance.now() - start));
  }
  return best;
}

/** Writes to a new conversation. */
async function committer(): Promise<Write> {
  const path = `/conversations/writer-${++lastWriter}/events`;
  const commit = () => {
    const event = { eventId: `e${++lastId}`, type: "message.upsert", message: message(1600) };
    return call("POST", path, { events: [event] });
  };
  await commit();
  return commit;
}

/** Writes to a plain file what the host writes for the same commit. */
async function appender(): Promise<Write> {
  const file = await open(join(conversations, `plain-${++lastWriter}`), "a");
  plainFiles.push(file);
  const event = { eventId: `e${++lastId}`, type: "message.upsert", message: message(1600) };
  const line = Buffer.from(`${JSON.stringify({ ...event, version: 1, committedAt: Date.now() })}\n`);
  const append = async () => {
    await file.write(line);
    await file.sync();
  };
  await append();
  return append;
}

/** A conversation as a compaction leaves it, with some later events. */
function history(id: string, count: number, length: number): string {
  const messages = Array.from({ length: count }, () => message(length));
  const lines: unknown[] = [
    {
      version: 1,
      type: "conversation.snapshot",
      revision: count,
      messages,
      eventIds: messages.map(({ id }) => `e-${id}`),
    },
  ];
  for (let later = 0; later < 400; later++) {
    const changed = message(length);
    lines.push({
      eventId: `e-${changed.id}`,
      type: "message.upsert",
      message: changed,
      version: 1,
      committedAt: 0,
    });
  }
  const path = join(conversations, id, "events.jsonl");
  mkdirSync(join(conversations, id), { recursive: true });
  writeFileSync(path, lines.map((line) => `${JSON.stringify(line)}\n`).join(""));
  return path;
}

async function timeForPages(id: string): Promise<number> {
  const path = `/conversations/${id}/messages?maxTurns=${TURNS}`;
  await call("GET", path);
  const start = performance.now();
  for (let count = 0; count < PAGES; count++) await call("GET", path);
  return performance.now() - start;
}

try {
  await compare({
    name: "commits a second to one conversation",
    atLeast: 0.8,
    product: () => rate(1, committer),
    baseline: () => rate(1, appender),
  });
  await compare({
    name: "commits a second to 16 conversations at once",
    atLeast: 0.8,
    product: () => rate(16, committer),
    baseline: () => rate(16, appender),
  });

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
  await compare({
    name: "opening a history of 6 MiB",
    atMost: 1.5,
    product: async () => {
      const id = `opened-${++opened}`;
      history(id, 3600, 1600);
      const start = performance.now();
      await call("GET", `/conversations/${id}/messages`);
      return performance.now() - start;
    },
    baseline: async () => {
      const start = performance.now();
      const lines = (await readFile(sample, "utf8")).split("\n");
      for (const line of lines) if (line !== "") JSON.parse(line);
      return performance.now() - start;
    },
  });
} finally {
  agent.destroy();
  for (const file of plainFiles) await file.close();
  await host.dispose();
}
