// Measures how fast a model's answer streams through a chat run, beside an HTTP proxy that only passes it on.
import { type ChildProcess, fork } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { Agent, request } from "node:http";
import { TestHost } from "../e2e/support/TestHost.ts";
import { startChatRun } from "../shared/api/chat.ts";
import { compare, median } from "./support/compare.ts";

const DELTAS = 20_000;
const SHORT_RUNS = 100;

const agent = new Agent({ keepAlive: true });

/** Milliseconds until the answer's first word, and from there to the answer's end. */
function timesOf(url: string, headers: Record<string, string>, body: object) {
  return new Promise<{ first: number; rest: number }>((resolve, reject) => {
    const start = performance.now();
    let first = 0;
    const sent = request(url, { agent, method: "POST", headers }, (response) => {
      response.on("data", (bytes: Buffer) => {
        if (!first && bytes.includes("word")) first = performance.now();
      });
      response.on("end", () => resolve({ first: first - start, rest: performance.now() - first }));
    });
    sent.on("error", reject);
    sent.end(JSON.stringify(body));
  });
}

async function started(script: URL, ...args: string[]): Promise<[ChildProcess, string]> {
  const child = fork(script, args);
  const [address] = (await once(child, "message")) as [string];
  return [child, address];
}

const [model, modelAddress] = await started(new URL("./support/plainModel.ts", import.meta.url));
const [proxy, proxyAddress] = await started(
  new URL("./support/plainProxy.ts", import.meta.url),
  modelAddress,
);
const host = await TestHost.start();

function throughRun(deltas: number) {
  const id = randomUUID();
  const headers = {
    "content-type": "application/json",
    accept: "text/event-stream",
    "x-tavoagent-token": host.apiToken,
  };
  return timesOf(host.apiBase + startChatRun.path, headers, {
    threadId: id,
    runId: id,
    messages: [{ id, role: "user", content: "Hello" }],
    forwardedProps: {
      tavo: {
        assistantMessageId: id,
        model: String(deltas),
        provider: {
          id: "bench",
          baseUrl: `${modelAddress}/v1`,
          apiKey: "key",
          apiFormat: "openai-compatible",
        },
        workspacePath: host.home,
      },
    },
  });
}

function throughProxy(deltas: number) {
  return timesOf(`${proxyAddress}/v1/chat/completions`, {}, { model: String(deltas) });
}

async function firstDelta(run: typeof throughRun): Promise<number> {
  const times: number[] = [];
  while (times.length < SHORT_RUNS) times.push((await run(1)).first);
  return median(times);
}

try {
  await compare({
    name: "milliseconds to the first delta",
    atMostMore: 5,
    product: () => firstDelta(throughRun),
    baseline: () => firstDelta(throughProxy),
  });
  await compare({
    name: "deltas a second",
    atLeast: 0.5,
    product: async () => (DELTAS * 1_000) / (await throughRun(DELTAS)).rest,
    baseline: async () => (DELTAS * 1_000) / (await throughProxy(DELTAS)).rest,
  });
} finally {
  agent.destroy();
  model.kill();
  proxy.kill();
  await host.dispose();
}
