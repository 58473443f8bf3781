// Measures subagents and the headless mode: four subagents at a time, stopping them, reading a long transcript, and
// streaming an answer over standard output.
import { fork, spawn } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { ndJsonStream } from "@agentclientprotocol/sdk";
import { Editor, HeadlessAgent } from "../e2e/subagents/support/HeadlessAgent.ts";
import { call, endlessCommand, pidIn, ScriptsByTask } from "../e2e/subagents/support/ScriptsByTask.ts";
import { ChatClient } from "../e2e/support/ChatClient.ts";
import { ModelServer } from "../e2e/support/modelServer/ModelServer.ts";
import { TestHost, until } from "../e2e/support/TestHost.ts";
import { isRunning } from "../e2e/tools/support/mcpServers.ts";
import { resultsOf } from "../e2e/tools/support/toolCalls.ts";
import { readSubagentTranscript } from "../shared/api/subagents.ts";
import { compare, median } from "./support/compare.ts";

const MODEL_MS = 500;
const DELTAS = 5_000;
const READS = 31;

const [host, model] = await Promise.all([TestHost.start(), ModelServer.start()]);
const scripts = new ScriptsByTask(model);
let commands = 0;

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

function turnOfChildren(count: number): Promise<number> {
  const tasks = Array.from({ length: count }, () => ({ agent: "scout", task: "Look" }));
  scripts.on("Delegate", call("subagent", { tasks }), ["Done."]);
  scripts.on("Look", () => [wait(MODEL_MS), "Seen."]);
  return timed(async () => {
    const run = await new ChatClient(host, model).say("Delegate");
    await run.end();
    if (resultsOf(run)[0]?.text.match(/Seen/g)?.length !== count) throw new Error("A child has not answered");
  });
}

/**
 * Milliseconds from stopping the run until its commands have ended: one in each subagent, or without subagents one of
 * the run's own.
 */
async function stopOf(children: number): Promise<number> {
  const files = Array.from({ length: children || 1 }, () => join(host.home, `${++commands}.pid`));
  for (const file of files) scripts.on(file, endlessCommand(file));
  scripts.on("Delegate", call("subagent", { tasks: files.map((task) => ({ agent: "worker", task })) }));
  const run = await new ChatClient(host, model).say(children ? "Delegate" : (files[0] as string));
  const pids = await Promise.all(files.map(pidIn));
  run.stop();
  return timed(() => until(() => !pids.some(isRunning)));
}

function transcriptReader(megabytes: number): () => Promise<number> {
  const folder = join(host.dataDirectory, "conversations", "long", "outputs", "agent-session");
  const transcriptPath = join(folder, `${megabytes}.jsonl`);
  const line = `${JSON.stringify({ recordType: "message", role: "assistant", text: "word ".repeat(200) })}\n`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(transcriptPath, line.repeat(megabytes * 1000));
  return async () => {
    const times: number[] = [];
    while (times.length < READS) {
      // Adds a line before each read, or the host would answer from its cache.
      appendFileSync(transcriptPath, line);
      const start = performance.now();
      const answer = await host.call(readSubagentTranscript, { conversationId: "long", transcriptPath });
      times.push(performance.now() - start);
      if (!answer.success || answer.data.events.length !== 240)
        throw new Error("The transcript was not read");
    }
    return median(times);
  };
}

async function deltasTo(editor: Editor): Promise<number> {
  const sessionId = await editor.open(host.home);
  const time = await timed(() => editor.prompt(sessionId, String(DELTAS)));
  if (editor.notifications.splice(0).length !== DELTAS) throw new Error("Deltas are missing");
  return time;
}

async function compareDeltas(): Promise<void> {
  const plainModel = fork(fileURLToPath(import.meta.resolve("./support/plainModel.ts")));
  const plainAgent = spawn(process.execPath, [
    fileURLToPath(import.meta.resolve("./support/plainAcpAgent.ts")),
  ]);
  const [url] = await once(plainModel, "message");
  const env = {
    TAVOAGENT_ACP_MODEL: String(DELTAS),
    TAVOAGENT_ACP_BASE_URL: url,
    TAVOAGENT_ACP_API_KEY: "sk-plain",
  };
  const agent = await HeadlessAgent.start({ transport: "stdio", home: host.home, env });
  try {
    const output = Readable.toWeb(plainAgent.stdout) as ReadableStream<Uint8Array>;
    const plain = new Editor(ndJsonStream(Writable.toWeb(plainAgent.stdin), output));
    await plain.agent.request("initialize", { protocolVersion: 1 });
    const ours = await agent.connect();
    await compare({
      name: `milliseconds for ${DELTAS} deltas over standard output, beside a bare server`,
      atMost: 2,
      product: () => deltasTo(ours),
      baseline: () => deltasTo(plain),
    });
  } finally {
    plainModel.kill();
    plainAgent.kill();
    await agent.stop();
  }
}

try {
  await compare({
    name: `milliseconds for four children whose model takes ${MODEL_MS} ms, beside one`,
    atMost: 1.25,
    product: () => turnOfChildren(4),
    baseline: () => turnOfChildren(1),
  });
  await compare({
    name: "milliseconds to stop the commands of four children, beside one of the parent",
    atMostMore: 500,
    product: () => stopOf(4),
    baseline: () => stopOf(0),
  });
  await compare({
    name: "milliseconds to read a transcript of 100 MB, beside one of 3 MB",
    atMost: 1.25,
    product: transcriptReader(100),
    baseline: transcriptReader(3),
  });
  await compareDeltas();
} finally {
  await Promise.all([host.dispose(), model.stop()]);
}
