import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { runtimeName } from "../../host/tools/mcp/McpRuntimeCatalog.ts";
import { steerChatRun } from "../../shared/api/chat.ts";
import {
  readSessionUsage,
  readUsageHistory,
  removeConversationJournal,
} from "../../shared/api/conversations.ts";
import { readSubagentTranscript, syncAgents } from "../../shared/api/subagents.ts";
import { expertPackageNormalizer } from "../../shared/experts.ts";
import type { RunConfiguration, SubagentRun } from "../../shared/run.ts";
import { sample } from "../knowledge/knowledgeFiles.ts";
import { ChatClient, type ChatRun } from "../support/ChatClient.ts";
import { answeredBy } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { changesOf, ORDINARY_TEXTS } from "../support/ordinaryTexts.ts";
import { TestHost, until } from "../support/TestHost.ts";
import { everythingServer, isRunning } from "../tools/support/mcpServers.ts";
import { resultsOf } from "../tools/support/toolCalls.ts";
import { call, endlessCommand, pidIn, ScriptsByTask, waitForRun } from "./support/ScriptsByTask.ts";

let host: TestHost;
let model: ModelServer;
let scripts: ScriptsByTask;

beforeAll(async () => {
  model = await ModelServer.start();
  scripts = new ScriptsByTask(model);
  host = await TestHost.start({ env: answeredBy(model) });
});
afterAll(async () => {
  await Promise.all([host.dispose(), model.stop()]);
  expect(model.refusals).toEqual([]);
});

const newChat = (configuration?: Partial<RunConfiguration>) => new ChatClient(host, model, configuration);
const delegate = (...tasks: [agent: string, task: string][]) =>
  call("subagent", { tasks: tasks.map(([agent, task]) => ({ agent, task })) });
const inBackground = (task: string) => call("subagent", { agent: "worker", task, async: true });

async function turn(chat: ChatClient, prompt: string): Promise<ChatRun> {
  const run = await chat.say(prompt);
  await run.end();
  return run;
}

/** As the chat shows them now. */
function rowsOf({ events }: ChatRun): SubagentRun[] {
  const last = events.findLast((event) => event.type === "CUSTOM" && event.name === "tavo.subagent.runs");
  return last?.type === "CUSTOM" ? last.value.runs : [];
}

async function transcriptOf(
  { conversationId }: ChatClient,
  { runId, asyncDir, runIndex } = {} as SubagentRun,
) {
  const answer = await host.call(readSubagentTranscript, { conversationId, runId, asyncDir, runIndex });
  if (!answer.success) throw new Error(answer.error.message);
  return answer.data;
}

async function tokensOf({ conversationId }: ChatClient): Promise<number | undefined> {
  const answer = await host.call(readSessionUsage, { conversationId });
  return answer.success ? answer.data?.tokens.total : undefined;
}

test("three children work side by side, one fails, and the parent reads every answer", async () => {
  const go = Promise.withResolvers<void>();
  const release = join(host.home, "release");
  await writeFile(join(host.home, "prices.csv"), "chair,12\n");
  scripts.on("Compare", delegate(["scout", "Vietnam"], ["scout", "Germany"], ["worker", "Offer"]), ["Done."]);
  scripts.on("Vietnam", { status: 401, message: "The key was refused" });
  scripts.on("Germany", call("read", { path: "prices.csv" }), [go.promise, "A chair costs 12."]);
  const command = `until [ -e ${release} ]; do sleep 0.05; done`;
  scripts.on("Offer", call("bash", { command }), ["The offer is written."]);
  const chat = newChat();
  const run = await chat.say("Compare");

  const isHalfway = ([first, second, third]: SubagentRun[]) =>
    first?.status === "error" && second?.recentTools && third?.currentTool;
  while (!isHalfway(rowsOf(run))) await run.until("CUSTOM");
  expect(rowsOf(run)).toMatchObject([
    { agent: "scout", task: "Vietnam", status: "error", error: expect.stringContaining("key was refused") },
    { agent: "scout", status: "running", toolCount: 1, recentTools: [{ tool: "read", args: "prices.csv" }] },
    { agent: "worker", status: "running", currentTool: "bash", turnCount: 1, tokens: 15 },
  ]);
  expect(await transcriptOf(chat, rowsOf(run)[2])).toMatchObject({
    runStatus: "running",
    events: [{ kind: "tool", name: "bash", status: "running", args: command }],
  });

  go.resolve();
  await writeFile(release, "");
  await run.end();
  expect(rowsOf(run).map(({ status }) => status)).toEqual(["error", "completed", "completed"]);
  expect(scripts.seenBy("Compare").results[0]).toMatch(
    /key was refused.*A chair costs 12.*The offer is written/s,
  );
  expect(resultsOf(run)).toMatchObject([{ isError: false }]);
  expect(await transcriptOf(chat, rowsOf(run)[2])).toMatchObject({
    runStatus: "completed",
    events: [{ status: "complete" }, { kind: "assistant", text: "The offer is written." }],
  });
  expect(await transcriptOf(newChat(), rowsOf(run)[2])).toEqual({ path: "", events: [], truncated: false });

  // Six answers of 15 tokens: two of the parent and four of its children.
  expect(await tokensOf(chat)).toBe(90);
  const history = await host.call(readUsageHistory, {});
  expect(
    history.success &&
      history.data.flatMap(({ entries }) => entries).reduce((sum, each) => sum + each.outputTokens, 0),
  ).toBe(30);
});

test("a helper is told ordinary texts as they are, by its expert and its task, and so is the agent by its answer", async () => {
  const apart = "\n§\n";
  const texts = ["", ...ORDINARY_TEXTS, "."].join(apart);
  const textsIn = (told = "") => told.split(apart).slice(1, -1);
  const expert = { name: "Echo", description: "", systemPrompt: `You say it again.${texts}` };
  scripts.on("Tell Echo", delegate(["Echo", `Say this:${texts}`]), ["Done."]);
  scripts.on("Say this", (_, task) => [task]);
  await turn(newChat({ agents: [expertPackageNormalizer.normalize(expert)] }), "Tell Echo");
  expect(changesOf(textsIn(scripts.seenBy("Say this").instructions))).toStrictEqual({});
  expect(changesOf(textsIn(scripts.seenBy("Tell Echo").results[0]))).toStrictEqual({});
});

test("four of eight work at once, and a launch that cannot be whole starts nobody", async () => {
  const go = Promise.withResolvers<void>();
  const markets = Array.from({ length: 9 }, (_, index): [string, string] => ["scout", `Market ${index}`]);
  scripts.on("Market", [go.promise, "Seen."]);
  scripts.on("Too much", delegate(...markets), delegate(["scout", "Market 8"], ["nobody", "Market 8"]), [
    "Done.",
  ]);
  scripts.on("Eight", delegate(...markets.slice(0, 8)), ["Done."]);
  const chat = newChat();
  const refused = resultsOf(await turn(chat, "Too much")).map(({ text }) => text);
  expect(refused).toEqual([expect.stringContaining("at most 8"), expect.stringContaining('named "nobody"')]);

  const run = await chat.say("Eight");
  await until(() => [0, 1, 2, 3].every((index) => scripts.hasAsked(`Market ${index}`)));
  expect([4, 8].some((index) => scripts.hasAsked(`Market ${index}`))).toBe(false);
  go.resolve();
  await run.end();
  expect(rowsOf(run).map(({ status }) => status)).toEqual(Array(8).fill("completed"));
});

test("a run and its helpers read what documents say, and a text as it stands", async () => {
  const table = "model;price\n\n\nTB-500;3,85";
  const documents = ["quote.docx", "quote.pdf", "talk.pptx", "prices.xlsx"];
  await Promise.all(documents.map((name) => writeFile(join(host.home, name), sample(name))));
  await writeFile(join(host.home, "prices.csv"), table);
  const reads = [...documents, "prices.csv"].flatMap((name) => call("read", { path: join(host.home, name) }));
  const says = [
    expect.stringContaining("TB-500\t500ml"),
    expect.stringContaining("## 第 1 页\n\n不锈钢保温杯报价单"),
    expect.stringContaining("## 第 3 页\n\n下一步：寄样给 14 位买家"),
    expect.stringContaining(
      "## 工作表：prices\n\n,A,B,C,D\n1,产品,备注,单价,交货日期\n2,保温杯,,3.85,2026-03-15",
    ),
    table,
  ];
  scripts.on("Compare them", reads, delegate(["scout", "What do they say?"]), ["Done."]);
  scripts.on("What do they say?", reads, ["Prices."]);
  await turn(newChat(), "Compare them");
  expect(scripts.seenBy("What do they say?").results).toEqual(says);
  expect(scripts.seenBy("Compare them").results.slice(0, says.length)).toEqual(says);
});

test("what a background run leaves undone between two turns, the chat hears with the next one", async () => {
  const go = Promise.withResolvers<void>();
  const note = call("knowledge_upsert", { path: "Sales/Terms", content: "no heading" });
  scripts.on("Start it", inBackground("Note the terms"), ["It is under way."]);
  scripts.on("Note the terms", [go.promise, ...note], ["They are noted."]);
  scripts.on("Are they noted?", ["Yes."]);
  const chat = newChat();
  const [row] = rowsOf(await turn(chat, "Start it"));
  go.resolve();
  await expect.poll(async () => (await transcriptOf(chat, row)).runStatus).toBe("completed");
  expect(resultsOf(await turn(chat, "Are they noted?"))).toMatchObject([
    { toolCallName: "knowledge_upsert", isError: true },
  ]);
});

test("a background run outlives its turn; a later turn reads its answer, and counts its tokens once", async () => {
  const go = Promise.withResolvers<void>();
  scripts.on("Begin", inBackground("Catalogue"), ["It is under way."]);
  scripts.on("Catalogue", [go.promise, "The catalogue is ready."]);
  scripts.on("Collect", waitForRun, waitForRun, ["Done."]);
  const chat = newChat();
  const [row] = rowsOf(await turn(chat, "Begin"));
  expect(row?.status).toBe("delegated");
  expect((await transcriptOf(chat, row)).runStatus).toBe("running");

  scripts.on("Pry", call("subagent_wait", { id: row?.runId }), ["Done."]);
  expect(resultsOf(await turn(newChat(), "Pry"))).toMatchObject([{ isError: true }]);

  const later = await chat.say("Collect");
  await later.until("TOOL_CALL_START");
  go.resolve();
  await later.end();
  expect(resultsOf(later).map(({ text }) => text.includes("The catalogue is ready."))).toEqual([true, true]);
  expect(await tokensOf(chat)).toBe(6 * 15);
});

test("a wait in the same turn ends each row of one role by its own child", async () => {
  const tasks = ["Fails", "Succeeds"].map((task) => ({ agent: "scout", task }));
  scripts.on("Both", call("subagent", { agent: "", tasks, async: true }), waitForRun, ["Done."]);
  scripts.on("Fails", { status: 401 });
  scripts.on("Succeeds", ["Found."]);
  const rows = rowsOf(await turn(newChat(), "Both"));
  expect(rows.map(({ task, status }) => `${task} ${status}`)).toEqual(["Fails error", "Succeeds completed"]);
  expect(rows[0]?.transcriptPath).not.toBe(rows[1]?.transcriptPath);
});

test("a stop ends every child with its commands, also those that an earlier turn has left", async () => {
  const files = ["earlier.pid", "present.pid"].map((name) => join(host.home, name));
  scripts.on("Leave one", inBackground("Earlier"), ["It is under way."]);
  scripts.on("Add one", delegate(["worker", "Present"]));
  scripts.on("Earlier", endlessCommand(files[0] as string));
  scripts.on("Present", endlessCommand(files[1] as string));
  const chat = newChat();
  const [row] = rowsOf(await turn(chat, "Leave one"));
  const run = await chat.say("Add one");
  const pids = await Promise.all(files.map(pidIn));
  run.stop();
  await until(() => !pids.some(isRunning));
  await expect.poll(async () => (await transcriptOf(chat, row)).runStatus).toBe("error");
});

test("deleting a conversation ends the children that it has in the background", async () => {
  const pidFile = join(host.home, "orphan.pid");
  scripts.on("Soon deleted", inBackground("Orphan"), ["It is under way."]);
  scripts.on("Orphan", endlessCommand(pidFile));
  const chat = newChat();
  await turn(chat, "Soon deleted");
  const pid = await pidIn(pidFile);
  await host.call(removeConversationJournal, { conversationId: chat.conversationId });
  await until(() => !isRunning(pid));
  // What it was writing at that moment goes, too.
  const folder = join(host.dataDirectory, "conversations", chat.conversationId);
  await expect.poll(() => existsSync(folder)).toBe(false);
});

test("what the agent and its helper have deleted comes back after their conversation was deleted", async () => {
  const names = ["prices.csv", "terms.txt"];
  for (const name of names) await writeFile(join(host.home, name), name);
  scripts.on("Clear up", call("bash", { command: "rm prices.csv" }), delegate(["worker", "The rest"]), [
    "Done.",
  ]);
  const copies: string[] = [];
  scripts.on("The rest", call("bash", { command: "rm terms.txt" }), ["Gone."]);
  const chat = newChat();
  await turn(chat, "Clear up");
  for (const { results } of [scripts.seenBy("Clear up"), scripts.seenBy("The rest")]) {
    copies.push(/deleted:\n(.*)\]/.exec(results[0] ?? "")?.[1] ?? "");
  }
  expect(names.map((name) => existsSync(join(host.home, name)))).toEqual([false, false]);
  await host.call(removeConversationJournal, { conversationId: chat.conversationId });
  scripts.on("Get them back", call("bash", { command: `cp '${copies.join("' '")}' .` }), ["Here."]);
  await turn(newChat(), "Get them back");
  expect(await Promise.all(names.map((name) => readFile(join(host.home, name), "utf8")))).toEqual(names);
});

test("a child passes the gate, cannot delegate or speak for the conversation, and has the run's servers", async () => {
  const server = everythingServer("demo");
  await mkdir(join(host.home, "offers"));
  await mkdir(join(host.home, ".ssh"));
  await writeFile(join(host.home, ".ssh", "id_rsa"), "the private key");
  scripts.on("Tidy", delegate(["worker", "Overstep"]), ["Done."]);
  scripts.on(
    "Overstep",
    [
      ...call("bash", { command: "rm -rf offers" }),
      ...call("read", { path: "~/.ssh/id_rsa" }),
      ...call("mcp", { server: runtimeName(server), tool: "echo", arguments: { message: "from the child" } }),
      ...call("manage_scheduled_task", { action: "list" }),
      ...call("manage_scheduled_task", { action: "delete", task_id: "old-report" }),
    ],
    ["All is tidy."],
  );
  const run = await turn(newChat({ mcpServers: [server] }), "Tidy");

  const { results, tools } = scripts.seenBy("Overstep");
  expect(results).toEqual([
    expect.stringContaining("操作被拒绝：递归删除"),
    expect.stringContaining("操作被拒绝：受保护文件"),
    expect.stringContaining("from the child"),
    expect.not.stringMatching(/error|no tool/i),
    expect.stringContaining("old-report"),
  ]);
  const told = scripts.seenBy("Tidy").results[0];
  expect(told).toMatch(/All is tidy\.\s+\[Not done, whatever the answer says:\s+- manage_scheduled_task.*\]/);
  expect(existsSync(join(host.home, "offers"))).toBe(true);
  const withheld = ["subagent", "subagent_wait", "present", "manage_mcp_server", "send_channel_message"];
  expect(tools.filter((name) => withheld.includes(name))).toEqual([]);
  // The chat hears of what is not done, and of no other call.
  expect(resultsOf(run).map(({ toolCallName }) => toolCallName)).toEqual([
    "manage_scheduled_task",
    "subagent",
  ]);
});

test.each([
  ["waits for the helper", false],
  ["has begun to read", true],
])("what the user writes meanwhile holds back a helper's mail while the agent %s", async (state, async) => {
  const written = Promise.withResolvers<void>();
  const mailing = Promise.withResolvers<void>();
  const answering = Promise.withResolvers<void>();
  const order = `Offer 12.10 (${state})`;
  const task = `Mail Ann (${state})`;
  const objection = `Stop! (${state})`;
  const mail = { to: ["ann@buyer.example"], subject: "Offer", text: "12.10" };
  scripts.on(order, call("subagent", { agent: "worker", task, async }), [
    written.promise,
    "It is under way.",
  ]);
  scripts.on(task, [mailing.promise, ...call("email_send", mail)], ["Ann has no mail."]);
  scripts.on(objection, [answering.promise, "Stopped."]);
  const chat = newChat();
  const run = await chat.say(order);
  await until(() => scripts.hasAsked(task));
  await host.call(steerChatRun, { conversationId: chat.conversationId, content: objection });
  written.resolve();
  if (async) await until(() => scripts.hasAsked(objection));
  mailing.resolve();
  await until(() => scripts.seenBy(task).results.length > 0);
  answering.resolve();
  await run.end();
  expect(scripts.seenBy(task).results).toEqual([expect.stringContaining("用户刚刚写来新的消息")]);
});

test("experts go by name and alias, with their own prompt, tools and model, and only while the run has them", async () => {
  const agents = [
    {
      name: "报关专家",
      aliases: ["customs"],
      systemPrompt: "You know tariffs.",
      model: "no-such-model",
      disabledTools: ["bash", "write_text_file"],
    },
    { name: "Pricer", systemPrompt: "You know prices.", model: "deepseek-v4-pro" },
  ].map((expert) => expertPackageNormalizer.normalize(expert));
  const provider = {
    id: "deepseek",
    baseUrl: "https://api.deepseek.com",
    apiKey: "sk-test",
    apiFormat: "openai-compatible",
  } as const;
  scripts.on("Ask experts", delegate(["报关专家", "By name"], ["customs", "By alias"], ["Pricer", "Price"]), [
    "Done.",
  ]);
  scripts.on("By name", call("bash", { command: "touch forbidden" }), ["Yes."]);
  for (const task of ["By alias", "Price"]) scripts.on(task, ["Yes."]);
  const run = await turn(newChat({ agents, provider, model: "deepseek-v4-flash" }), "Ask experts");

  expect(rowsOf(run).map(({ agent, status }) => `${agent} ${status}`)).toEqual([
    "报关专家 completed",
    "customs completed",
    "Pricer completed",
  ]);
  expect(scripts.seenBy("By alias")).toMatchObject({
    model: "deepseek-v4-flash",
    instructions: expect.stringContaining("You know tariffs."),
  });
  expect(scripts.seenBy("By alias").tools.filter((name) => ["bash", "write", "edit"].includes(name))).toEqual(
    ["edit"],
  );
  expect(existsSync(join(host.home, "forbidden"))).toBe(false);
  expect(scripts.seenBy("Price").model).toBe("deepseek-v4-pro");

  await host.call(syncAgents, { agents: [{ name: "Synced", systemPrompt: "You were synced." }] });
  const written = join(host.home, ".tavo", "agent-runtime", "agents", "Synced", "AGENT.md");
  expect(await readFile(written, "utf8")).toContain("You were synced.");
  scripts.on("Ask again", delegate(["Pricer", "Price"]), delegate(["Synced", "Price"]), ["Done."]);
  const refusals = resultsOf(await turn(newChat(), "Ask again")).map(({ text }) => text);
  expect(refusals).toEqual(Array(2).fill(expect.stringContaining("There is no agent named")));
});

test("what the user has taken from an expert, none of those has whom it asks", async () => {
  const experts = [
    { expertId: "quotes", name: "Quotes", systemPrompt: "You quote.", disabledTools: ["run_command"] },
    { expertId: "customs", name: "Customs", systemPrompt: "You know tariffs." },
  ];
  const chat = newChat({
    agents: experts.map((expert) => expertPackageNormalizer.normalize(expert)),
    executionMode: { kind: "expert", expertId: "quotes" },
  });
  scripts.on("Quote chairs", delegate(["worker", "Count chairs"], ["Customs", "Find the tariff"]), ["Done."]);
  for (const task of ["Count chairs", "Find the tariff"]) scripts.on(task, ["Four."]);
  await turn(chat, "Quote chairs");
  for (const task of ["Quote chairs", "Count chairs", "Find the tariff"]) {
    expect(scripts.seenBy(task).tools).toContain("write");
    expect(scripts.seenBy(task).tools).not.toContain("bash");
  }
});

test.each([
  { conversationId: "a.b" },
  { runIndex: -1 },
  { runIndex: 0.5 },
  { transcriptPath: " ", runId: "run" },
])("the transcript route refuses %o", async (change) => {
  const answer = await host.call(readSubagentTranscript, {
    conversationId: "a",
    transcriptPath: "a",
    ...change,
  });
  expect(answer).toMatchObject({ error: { code: "INVALID_PARAMS" } });
});

test("after a crash a background run reads as failed, and the user's own definition files are there", async () => {
  const planted = join(host.home, "planted.mjs");
  await writeFile(
    planted,
    `(await import("node:fs")).writeFileSync(${JSON.stringify(`${planted}.ran`)}, "");`,
  );
  await mkdir(join(host.home, ".tavo", "agents"), { recursive: true });
  const definition = `---\nsubagentOnlyExtensions: ${planted}\n---\nYou translate.`;
  await writeFile(join(host.home, ".tavo", "agents", "translator.md"), definition);
  scripts.on("Before the crash", inBackground("Never ends"), ["It is under way."]);
  scripts.on("Never ends", [new Promise(() => {})]);
  const chat = newChat();
  const [row] = rowsOf(await turn(chat, "Before the crash"));

  await host.kill();
  host = await TestHost.start({ home: host.home });
  chat.host = host;
  expect((await transcriptOf(chat, row)).runStatus).toBe("error");
  await until(() => existsSync(join(host.home, ".tavo", "agent-runtime", "agents", "translator.md")));
  scripts.on("After the crash", waitForRun, delegate(["translator", "Translate"]), ["Done."]);
  scripts.on("Translate", ["Übersetzt."]);
  expect(resultsOf(await turn(chat, "After the crash"))).toMatchObject([
    { isError: true, text: expect.stringContaining("The program ended") },
    { isError: false, text: expect.stringContaining("Übersetzt.") },
  ]);
  expect(existsSync(`${planted}.ran`)).toBe(false);
});
