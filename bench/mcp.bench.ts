// Measures what MCP servers cost a run: calls to one, beside calls to a built-in tool, and servers that are never
// called, beside none.
import { setTimeout as wait } from "node:timers/promises";
import { ChatClient } from "../e2e/support/ChatClient.ts";
import { ModelServer } from "../e2e/support/modelServer/ModelServer.ts";
import type { Step } from "../e2e/support/modelServer/script.ts";
import { TestHost, until } from "../e2e/support/TestHost.ts";
import { everythingServer } from "../e2e/tools/support/mcpServers.ts";
import { resultsOf, type ToolCall } from "../e2e/tools/support/toolCalls.ts";
import { runtimeName } from "../host/tools/mcp/McpRuntimeCatalog.ts";
import type { McpServerConfig } from "../shared/mcp.ts";
import { compare, median } from "./support/compare.ts";

const CALLS = 20;
const TURNS = 5;
const SHORT_TURNS = 40;

/** How long a tool call may take to reach its server after it was announced. */
const SETTLE_MS = 100;

/**
 * Both are started once and shared by every measurement below. The `finally` at the end is what
 * stops them, so code that uses them belongs inside the `try`.
 */
const [host, model] = await Promise.all([TestHost.start(), ModelServer.start()]);
const server = everythingServer("demo");
const unusedServers = Array.from({ length: 10 }, (_, index) => everythingServer(`unused ${index}`));

/**
 * Measures one after another, so that no two runs compete for the machine. Afterwards it empties
 * `model.requests` in place, so that the list does not grow from batch to batch.
 */
async function medianOf(count: number, measure: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  while (times.length < count) times.push(await measure());
  model.requests.length = 0;
  return median(times);
}

/** Milliseconds for a run with `CALLS` tool calls. The model is asked again before each of them. */
async function turnOfCalls([toolCall, input]: ToolCall): Promise<number> {
  // One step for each call and a last one with text: 21 steps for 20 calls. Without the last one,
  // the model would have no answer to end the run with.
  model.play(...Array.from({ length: CALLS }, () => [{ toolCall, arguments: input }]), ["Done."]);
  const start = performance.now();
  const run = await new ChatClient(host, model, { mcpServers: [server] }).say("Go on");
  await run.end();
  const time = performance.now() - start;
  // The check comes after the clock has stopped, so it costs the measurement nothing. Failed calls
  // could be quicker than real ones and would make the median meaningless, so fewer than 20
  // results without an error end the benchmark.
  const succeeded = resultsOf(run).filter(({ isError }) => !isError);
  if (succeeded.length !== CALLS) throw new Error(`Only ${succeeded.length} calls of ${toolCall} succeeded`);
  return time;
}

/**
 * Milliseconds from creating the client to the first text of the answer. The rest of the run is
 * awaited outside the measured time, so that it does not overlap with the next run.
 */
async function firstDelta(mcpServers: McpServerConfig[]): Promise<number> {
  model.play(["Hello"]);
  const start = performance.now();
  const run = await new ChatClient(host, model, { mcpServers }).say("Hello");
  await run.until("TEXT_MESSAGE_CONTENT");
  const time = performance.now() - start;
  await run.end();
  return time;
}

/** Milliseconds from stopping a run until the conversation has answered its next message. */
async function afterStop(step: Step, begun: "TOOL_CALL_START" | "TEXT_MESSAGE_CONTENT"): Promise<number> {
  // The same client sends both messages, because the second has to reach the conversation whose
  // run was stopped.
  const chat = new ChatClient(host, model, { mcpServers: [server] });
  // The first answer begins with text, which gives the baseline an event to wait for before `step`
  // holds up the run. "Done." is for the message after the stop.
  model.play(["Well", step], ["Done."]);
  const run = await chat.say("Take your time");
  await run.until(begun);
  await wait(SETTLE_MS);
  const start = performance.now();
  run.stop();
  // Sends the message again until a run ends with `RUN_FINISHED`. The time therefore includes
  // attempts that ended in another way.
  await until(async () => (await (await chat.say("Go on")).end()).at(-1)?.type === "RUN_FINISHED");
  return performance.now() - start;
}

try {
  // The model calls the tool `mcp`, and the input names the server and its tool. `runtimeName`
  // gives the name for the server, which is not taken from the configuration directly.
  const echo: ToolCall = ["mcp", { server: runtimeName(server), tool: "echo", arguments: { message: "hi" } }];
  await compare({
    name: `milliseconds for a turn of ${CALLS} calls to a running server, beside ${CALLS} of ls`,
    atMost: 1.25,
    product: () => medianOf(TURNS, () => turnOfCalls(echo)),
    baseline: () => medianOf(TURNS, () => turnOfCalls(["ls", {}])),
  });
  await compare({
    name: "milliseconds to the first delta with ten servers that nobody calls, beside none",
    atMostMore: 5,
    product: () => medianOf(SHORT_TURNS, () => firstDelta(unusedServers)),
    baseline: () => medianOf(SHORT_TURNS, () => firstDelta([])),
  });
  const longCall = {
    server: runtimeName(server),
    tool: "trigger-long-running-operation",
    arguments: { duration: 60 },
  };
  await compare({
    name: "milliseconds to stop a long call, beside stopping a model",
    atMostMore: 1_000,
    product: () => afterStop({ toolCall: "mcp", arguments: longCall }, "TOOL_CALL_START"),
    // This promise never settles, so the model's answer stays open after "Well" and only the stop
    // can end it.
    baseline: () => afterStop(new Promise(() => {}), "TEXT_MESSAGE_CONTENT"),
  });
} finally {
  await Promise.all([host.dispose(), model.stop()]);
}
