import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { runtimeName } from "../../host/tools/mcp/McpRuntimeCatalog.ts";
import { type CommandName, invokeCommand } from "../../shared/api/commands.ts";
import type { McpProbeResult, McpServerConfig, McpStatusSnapshot } from "../../shared/mcp.ts";
import { ChatClient } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost, until } from "../support/TestHost.ts";
import {
  behindLauncher,
  everythingServer,
  faultyServer,
  filesystemServer,
  HttpMcpServer,
  isRunning,
  startedProcesses,
} from "./support/mcpServers.ts";
import { picturesSeenBy, resultsOf, resultsSeenBy, type ToolCall, turnOf } from "./support/toolCalls.ts";

let host: TestHost;
let model: ModelServer;
let http: HttpMcpServer;

beforeAll(async () => {
  [host, model] = await Promise.all([TestHost.start(), ModelServer.start()]);
  http = await HttpMcpServer.start(host.home);
});
afterEach(() => expect(model.refusals).toEqual([]));
afterAll(() => Promise.all([host.dispose(), model.stop(), http.stop()]));

const chatWith = (...mcpServers: McpServerConfig[]) =>
  new ChatClient(host, model, { mcpServers, visionInput: true });

const call = (server: McpServerConfig, tool: string, input: unknown = {}): ToolCall => [
  "mcp",
  { server: runtimeName(server), tool, arguments: input },
];

async function command<Answer>(cmd: CommandName, args = {}, to = host): Promise<Answer> {
  const answer = await to.call(invokeCommand, { cmd, args });
  if (!answer.success) throw new Error(answer.error.message);
  return answer.data as Answer;
}

/** Makes one call, and holds the turn open while the state of its server is read. */
async function callAndLook(server: McpServerConfig, tool: string, input = {}, meanwhile = async () => {}) {
  const looked = Promise.withResolvers<void>();
  model.play([{ toolCall: "mcp", arguments: call(server, tool, input)[1] }], [looked.promise, "Done."]);
  const run = await chatWith(server).say("Go on");
  await run.until("TOOL_CALL_START");
  await meanwhile();
  await run.until("TOOL_CALL_RESULT");
  const { servers } = await command<McpStatusSnapshot>("mcp_status");
  looked.resolve();
  await run.end();
  expect(run.text).toBe("Done.");
  return { ...resultsOf(run)[0], status: servers[0]?.status };
}

test("the agent finds tools, reads about them and calls them", async () => {
  const demo = everythingServer("Demo server!", { FOLDER: "~/offers", WHO: `\${HOME} \${NO_SUCH}` });
  const files = filesystemServer("文件", host.home);
  const [demoName, filesName] = [runtimeName(demo), runtimeName(files)];
  const offer = join(host.home, "报价单.md");
  const results = await turnOf(
    chatWith(demo, files),
    model,
    ["mcp", { connect: demoName }],
    ["mcp", { search: "sum" }],
    ["mcp", { server: demoName, describe: "get-sum" }],
    call(demo, "echo", '{"message":"你好"}'),
    call(demo, "get-sum", { a: "x" }),
    call(demo, "get-env"),
    call(demo, "get-tiny-image"),
    call(files, "write_file", { path: offer, content: "花园椅 2000 把" }),
    ["mcp", { connect: "文件" }],
  );
  const [connect, search, describe, echo, wrong, environment, , written, unknown] = results;
  expect(results.map(({ isError }) => isError)).toEqual([
    ...Array(4).fill(false),
    true,
    false,
    false,
    false,
    true,
  ]);
  expect([demoName, filesName].join()).toMatch(/^tavo_Demo_server_[0-9a-f]{10},tavo_server_[0-9a-f]{10}$/);
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toContain(`- ${filesName}（文件）`);
  expect(connect?.text).toContain("\n- echo: Echoes");
  expect(search?.text).toMatch(/- get-sum: .*\ntavo_server_\w+ is not connected/s);
  expect(search?.text).not.toMatch(/echo|properties/);
  expect(describe?.text).toContain('"required":["a","b"]');
  expect(echo?.text).toBe("Echo: 你好");
  expect(wrong?.text).toContain("expected number");
  const variables = JSON.parse(environment?.text ?? "");
  expect(variables).toMatchObject({ FOLDER: join(host.home, "offers"), WHO: `${host.home} \${NO_SUCH}` });
  expect(variables).not.toHaveProperty("TAVOAGENT_DATA_DIR");
  expect(picturesSeenBy(model)).toEqual([expect.stringMatching(/^data:image\/png;base64,iVBOR/)]);
  expect(await readFile(offer, "utf8")).toBe("花园椅 2000 把");
  // The server sends it twice: as a text, and once more in an object.
  expect(written?.text).toBe(`Successfully wrote to ${offer}`);
  expect(unknown?.text).toContain(`The servers are: ${demoName}, ${filesName}`);
});

test("a long answer is cut, and what only claims to be a picture stays away from the model", async () => {
  const server = faultyServer("talks");
  await turnOf(chatWith(server), model, call(server, "work"));
  expect(resultsSeenBy(model)[0]).toMatch(/^\[A picture that cannot be shown.*lines 1-2000 of 5001/s);
  expect(picturesSeenBy(model)).toEqual([]);
});

test("ten turns use one process, an unused server has none, and a killed one comes back", async () => {
  const [usedStarts, unusedStarts] = [join(host.home, "used.pids"), join(host.home, "unused.pids")];
  const used = everythingServer("used", { PID_FILE: usedStarts });
  const chat = chatWith(used, everythingServer("unused", { PID_FILE: unusedStarts }));
  const echo = async () => (await turnOf(chat, model, call(used, "echo", { message: "hi" })))[0]?.text;
  for (let turn = 0; turn < 10; turn++) expect(await echo()).toBe("Echo: hi");
  expect([usedStarts, unusedStarts].map((file) => startedProcesses(file).length)).toEqual([1, 0]);

  // A turn that calls nothing still shows the running server, and learns of its end.
  const killed = Promise.withResolvers<void>();
  model.play(["Well", killed.promise]);
  const run = await chat.say("Thanks");
  await run.until("TEXT_MESSAGE_CONTENT");
  expect(await command("mcp_status")).toMatchObject({
    servers: [
      { name: "unused", status: "not-connected" },
      { name: "used", status: "connected" },
    ],
    connectedCount: 1,
  });
  process.kill(Number(startedProcesses(usedStarts)[0]), "SIGKILL");
  await until(async () => (await command<McpStatusSnapshot>("mcp_status")).connectedCount === 0);
  killed.resolve();
  await run.end();
  expect(await echo()).toBe("Echo: hi");
  expect(startedProcesses(usedStarts)).toHaveLength(2);
});

test("a server behind an address answers, also after its restart; one that dies in a call fails it", async () => {
  const erp = { name: "erp", url: http.url, headers: HttpMcpServer.headers };
  const answered = { text: "Echo: 订单", isError: false, status: "connected" };
  expect(await callAndLook(erp, "echo", { message: "订单" })).toMatchObject(answered);
  await http.restart(host.home);
  expect(await callAndLook(erp, "echo", { message: "订单" })).toMatchObject(answered);

  const crash = async () => {
    await until(() => http.runningCalls > 0);
    await http.crash();
  };
  expect(await callAndLook(erp, "trigger-long-running-operation", { duration: 600 }, crash)).toMatchObject({
    isError: true,
    status: "failed",
  });
});

test("a server of the older kind answers, and a call does not outlast its stream", async () => {
  const older = await HttpMcpServer.start(host.home, "sse");
  try {
    const erp = { name: "erp", url: older.url, headers: HttpMcpServer.headers };
    const answered = { text: "Echo: 订单", status: "connected" };
    expect(await callAndLook(erp, "echo", { message: "订单" })).toMatchObject(answered);
    const taken = older.takenCalls;
    const crash = async () => {
      await until(() => older.takenCalls > taken);
      await older.crash();
    };
    expect(await callAndLook(erp, "trigger-long-running-operation", { duration: 600 }, crash)).toMatchObject({
      isError: true,
      status: "failed",
    });
    await older.restart(host.home);
    expect(await callAndLook(erp, "echo", { message: "订单" })).toMatchObject(answered);
  } finally {
    await older.stop();
  }
});

test.each<[string, () => McpServerConfig, RegExp, string?]>([
  ["is missing", () => ({ name: "gone", command: "no-such-program" }), /"no-such-program" was not found/],
  [
    "exits at once",
    () => faultyServer("exits", { API_KEY: "sk-live-5521" }),
    /exited with code 3\nStarting…\nThe key \*\*\* has expired$/,
  ],
  ["throws an error", () => faultyServer("throws"), /exited with code 1\n.*\nError: SHOP_ID is missing\n/s],
  ["never answers", () => ({ ...faultyServer("hangs"), timeout: 300 }), /did not answer within 0.3 s/],
  ["dies in mid-call", () => faultyServer("dies"), /exited with code 9\nOut of memory/],
  ["repeats its page", () => faultyServer("same-page"), /repeated cursor for tavo_same-page_/],
  ["has no last page", () => faultyServer("endless-pages"), /more than 200 pages/],
  ["has nobody at its address", () => ({ name: "off", url: "http://127.0.0.1:2/mcp" }), /ECONNREFUSED/],
  [
    "refuses the token",
    () => ({ name: "erp", url: http.url, headers: { Authorization: "Bearer outdated-token" } }),
    /^(?!.*outdated).*needs valid credentials: HTTP 401/s,
    "needs-auth",
  ],
])(
  "a server that %s fails its call with the reason, and the turn goes on",
  async (_, server, reason, status) => {
    expect(await callAndLook(server(), "work")).toMatchObject({
      text: expect.stringMatching(reason),
      isError: true,
      status: status ?? "failed",
    });
  },
);

test("a call that is stopped, or takes too long, ends without the server", async () => {
  const starts = join(host.home, "slow.pids");
  const slow = everythingServer("slow", { PID_FILE: starts });
  const longCall = call(slow, "trigger-long-running-operation", { duration: 600 });
  const chat = chatWith(slow);
  await turnOf(chat, model, call(slow, "echo", { message: "hi" }));
  model.play([{ toolCall: "mcp", arguments: longCall[1] }]);
  const run = await chat.say("Take your time");
  await run.until("TOOL_CALL_START");
  run.stop();
  expect(await turnOf(chat, model, call(slow, "echo", { message: "on" }))).toMatchObject([
    { text: "Echo: on" },
  ]);
  expect(startedProcesses(starts)).toHaveLength(1);

  expect(
    await callAndLook({ ...slow, timeout: 200 }, "trigger-long-running-operation", { duration: 600 }),
  ).toMatchObject({ text: expect.stringContaining("did not answer"), status: "connected" });
});

test("the protocol's package is not read before a server is needed", async () => {
  const tell = `import { registerHooks } from "node:module";
    registerHooks({ resolve: (name, from, next) => (console.error(name), next(name, from)) });`;
  const own = await TestHost.start({
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(tell)}` },
  });
  try {
    const server = faultyServer("talks");
    const chat = new ChatClient(own, model, { mcpServers: [server] });
    await turnOf(chat, model, ["ls", {}]);
    expect(own.output).not.toContain("@modelcontextprotocol");
    await turnOf(chat, model, call(server, "work"));
    await until(() => own.output.includes("@modelcontextprotocol"));
  } finally {
    await own.dispose();
  }
});

test("no process is left after a connection test, nor after quitting", async () => {
  const own = await TestHost.start();
  const starts = join(own.home, "stubborn.pids");
  const stubborn = behindLauncher(everythingServer("stubborn", { PID_FILE: starts }));
  const mute = behindLauncher(faultyServer("mute", { PID_FILE: starts }));
  try {
    const probe = await command<McpProbeResult>("mcp_probe", { config: stubborn }, own);
    expect(probe.tools).toContainEqual({ name: "echo", description: expect.stringContaining("Echoes") });
    await until(() => !startedProcesses(starts).some(isRunning));

    const chat = new ChatClient(own, model, { mcpServers: [stubborn, mute] });
    await turnOf(chat, model, call(stubborn, "echo", { message: "hi" }));
    model.play([{ toolCall: "mcp", arguments: { connect: runtimeName(mute) } }]);
    await chat.say("And the other one");
    await until(() => startedProcesses(starts).filter(isRunning).length === 2);
    expect(await own.quit()).toBe(0);
    await until(() => !startedProcesses(starts).some(isRunning));
  } finally {
    for (const pid of startedProcesses(starts).filter(isRunning)) process.kill(pid, "SIGKILL");
    await own.dispose();
  }
});
