import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { toDefinition } from "../../host/tools/mcp/McpRuntimeCatalog.ts";
import { McpConnectionPool, type McpPoolOptions } from "../../runtime/extensions/mcp/McpConnectionPool.ts";
import { McpFailure } from "../../runtime/extensions/mcp/McpFailure.ts";
import { until } from "../support/TestHost.ts";
import { faultyServer, isRunning, startedProcesses } from "./support/mcpServers.ts";

// The limits that are too long to wait for in a real run.

let folder: string;
let pool: McpConnectionPool;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "mcp-pool-"));
});
afterEach(async () => {
  await pool.close();
  await rm(folder, { recursive: true, maxRetries: 5 });
});

function connect(fault: string, limits: Partial<McpPoolOptions>) {
  pool = new McpConnectionPool({ clientInfo: { name: "test", version: "1" }, fetch, ...limits });
  const starts = join(folder, "pids");
  const definition = toDefinition(faultyServer(fault, { PID_FILE: starts }), fault).server;
  const target = { name: fault, definition, cwd: folder };
  return {
    connected: pool.use(target, new AbortController().signal, async ({ tools }) => tools.length),
    status: () => pool.stateOf(target).status,
    isGone: () => !startedProcesses(starts).some(isRunning),
  };
}

test("a server that never says a word is given up and ended", async () => {
  const { connected, status, isGone } = connect("mute", { connectTimeoutMs: 500 });
  await expect(connected).rejects.toThrow("did not answer within 0.5 s");
  expect(status()).toBe("failed");
  await until(isGone);
});

test("a command that the computer lacks is started as the program that the host has for it", async () => {
  const asked: unknown[] = [];
  const definition = toDefinition({ name: "own", command: "uvx", args: ["price-list"] }, "own").server;
  const open = (findProgram: McpPoolOptions["findProgram"]) => {
    pool = new McpConnectionPool({ clientInfo: { name: "test", version: "1" }, fetch, findProgram });
    return pool.probe({ name: "own", definition, cwd: folder }, { name: "test", version: "1" });
  };
  const server = faultyServer("talks");
  const tools = await open(async (...given) => {
    asked.push(given);
    return server;
  });
  expect([tools.length, asked]).toEqual([1, [["uvx", ["price-list"]]]]);
  await expect(open(() => Promise.reject(new Error("cancelled")))).rejects.toThrow(McpFailure);
});

test("a server that nobody uses any more is ended", async () => {
  const { connected, status, isGone } = connect("talks", { idleTimeoutMs: 50 });
  expect(await connected).toBe(1);
  await until(isGone);
  expect(status()).toBe("not-connected");
});
