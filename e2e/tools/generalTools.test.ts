import { mkdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { resolveChannelPush, resolveRuntimeTool } from "../../shared/api/chat.ts";
import { createSchedule, listSchedules, removeSchedule, updateSchedule } from "../../shared/api/schedules.ts";
import { captureWidget } from "../../shared/api/widgetCapture.ts";
import type { BridgeRequest } from "../../shared/runEvents.ts";
import { ChatClient, type ChatRun } from "../support/ChatClient.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost } from "../support/TestHost.ts";
import { playCalls, resultsOf, resultsSeenBy, type ToolCall, turnOf } from "./support/toolCalls.ts";

let host: TestHost;
let model: ModelServer;

beforeAll(async () => {
  [host, model] = await Promise.all([TestHost.start(), ModelServer.start()]);
});
afterEach(() => expect(model.refusals).toEqual([]));
afterAll(() => Promise.all([host.dispose(), model.stop()]));

const textsOf = async (chat: ChatClient, ...calls: ToolCall[]) =>
  (await turnOf(chat, model, ...calls)).map(({ text }) => text);

test("present declares all of its files or none", async () => {
  const offer = join(host.home, "报价单.xlsx");
  await writeFile(offer, "");
  await symlink(offer, join(host.home, "link.xlsx"));
  await mkdir(join(host.home, "folder"));
  const present = (...paths: string[]): ToolCall => [
    "present",
    { files: paths.map((path) => ({ path, description: " 给客户的 " })) },
  ];
  const [presented, registered, ...refused] = await turnOf(
    new ChatClient(host, model),
    model,
    present("报价单.xlsx"),
    ["register_artifact", { path: "~/报价单.xlsx" }],
    present(offer, "合同.pdf"),
    present("link.xlsx"),
    present("folder"),
    present(),
  );
  const effect = { path: offer, operation: "write", role: "deliverable" };
  expect(presented?.fileEffects).toEqual([{ ...effect, source: "presented", description: "给客户的" }]);
  expect(registered?.fileEffects).toEqual([{ ...effect, source: "declared" }]);
  expect(refused.map(({ text }) => text)).toEqual([
    "Error: 无法交付 合同.pdf：文件不存在",
    "Error: 无法交付 link.xlsx：目标不是普通文件",
    "Error: 无法交付 folder：目标不是普通文件",
    "Error: present 每次需要登记 1 到 20 个文件",
  ]);
});

test("save_agent writes below the experts' folder alone, never over a built-in one, and keeps what it replaces", async () => {
  const agent = "---\nname: doc-writer2\ndescription: Writes\n---\nYou write.";
  const save = (name: string, content = agent): ToolCall => ["save_agent", { name, content }];
  const chat = new ChatClient(host, model, { protectedAgentNames: ["customs"] });
  expect(
    await textsOf(
      chat,
      save("doc-writer2"),
      save("../outside"),
      save("customs"),
      save("doc-writer2", "# No head"),
      save("doc-writer2", agent.replace("Writes", "Writes: letters")),
    ),
  ).toEqual([
    expect.stringContaining("✅ 专家「doc-writer2」已保存到"),
    expect.stringContaining("Error: 专家名称不合法"),
    expect.stringContaining("Error: 专家「customs」是 Tavo 内置专家"),
    expect.stringContaining("没有保存：文件开头缺少"),
    expect.stringContaining("含冒号的值要加引号"),
  ]);
  const file = join(host.home, ".tavo/agents/doc-writer2/AGENT.md");
  expect(await readFile(file, "utf8")).toBe(agent);

  const changed = `${agent} Always name the lead time.`;
  await textsOf(chat, save("doc-writer2", changed));
  expect(await readFile(`${file}.old`, "utf8")).toBe(agent);
  expect(await readFile(file, "utf8")).toBe(changed);
});

test("without a window there is no clipboard, no notice and no picture of a widget", async () => {
  const calls: ToolCall[] = [
    ["clipboard_read", {}],
    ["system_notify", { message: "完成" }],
  ];
  expect(await textsOf(new ChatClient(host, model), ...calls)).toEqual([
    expect.stringContaining("Error: 剪贴板 API 不可用（"),
    "Error: 发送通知失败: runtime-unavailable",
  ]);
  expect(await host.call(captureWidget, { html: "Hi" })).toMatchObject({ status: 501 });
});

test("every call that should have changed something and has failed is named to the user, and none that only looks", async () => {
  const knowledge = join(host.home, ".tavo/knowledge");
  await mkdir(join(knowledge, ".."), { recursive: true });
  await writeFile(knowledge, "No folder");
  const changing: ToolCall[] = [
    ["email_mark", { uids: [7], read: true }],
    ["email_download_attachments", { uid: 7 }],
    ["clipboard_write", { text: "41.50" }],
    ["skill_propose", { name: "Not a name", content: "Quote", reason: "Often" }],
    ["knowledge_mark_processed", { paths: ["sources/fair.md"], disposition: "update" }],
    ["wiki_scaffold", {}],
    ["wiki_migrate", { apply: true }],
    ["wiki_ingest_claim", {}],
    ["wiki_ingest_complete", { capture_id: "c1" }],
    ["wiki_ingest_fail", { capture_id: "c1", error: "Unreadable" }],
  ];
  playCalls(model, ...changing, ["email_get", { uid: 7 }], ["clipboard_read", {}], ["wiki_migrate", {}]);
  const run = await new ChatClient(host, model).say("Put everything in order");
  const events = await run.end();
  await rm(knowledge);
  expect(resultsOf(run).filter(({ isError }) => !isError)).toEqual([]);
  const ended = events.find((event) => event.type === "CUSTOM" && event.name === "tavo.run.termination");
  const { undone } = ended?.type === "CUSTOM" ? ended.value : {};
  const named = events.flatMap((event) =>
    event.type === "TOOL_CALL_START" && undone.includes(event.toolCallId) ? event.toolCallName : [],
  );
  expect(named).toEqual(changing.map(([name]) => name));
});

async function requestOf(run: ChatRun): Promise<BridgeRequest<unknown>> {
  for (;;) {
    const event = await run.until("CUSTOM");
    if (event.type === "CUSTOM" && event.name.endsWith(".request")) return event.value;
  }
}

test.each([
  ["manage_mcp_server", resolveRuntimeTool, "未完成：不行", "Error: 操作已取消"],
  ["send_channel_message", resolveChannelPush, "Error: 未发送：不行", "渠道推送未完成：渠道消息推送已取消"],
])(
  "%s takes one answer from the page, and ends when the page goes",
  async (tool, route, refused, stopped) => {
    const chat = new ChatClient(host, model);
    const answer = async ({ requestId }: BridgeRequest<unknown>, success: unknown) =>
      (await host.call(route, { requestId, success: success as boolean, message: "不行" })).status;
    playCalls(model, [tool, { action: "list" }]);
    const run = await chat.say("What is there?");
    const request = await requestOf(run);
    expect([
      await answer(request, "false"),
      await answer(request, false),
      await answer(request, true),
    ]).toEqual([400, 200, 404]);
    await run.end();
    expect(resultsOf(run)).toMatchObject([{ text: refused, isError: refused.startsWith("Error") }]);

    model.play([{ toolCall: tool, arguments: { action: "list" } }]);
    const leftAlone = await chat.say("And now?");
    const unanswered = await requestOf(leftAlone);
    leftAlone.stop();
    await turnOf(chat, model, ["ls", {}]);
    expect(resultsSeenBy(model)[1]).toBe(stopped);
    expect(await answer(unanswered, true)).toBe(404);
  },
);

test("the routes keep a task from an empty body, and know no other", async () => {
  const created = await host.call(createSchedule, {});
  expect(created).toMatchObject({
    data: {
      name: "未命名定时任务",
      prompt: "",
      schedule: { frequency: "manual" },
      status: "active",
      totalRuns: 0,
    },
  });
  const id = created.success ? created.data.id : "";
  expect(await host.call(updateSchedule, { id, prompt: "写日报" })).toMatchObject({
    data: { prompt: "写日报" },
  });
  const answers = [await host.call(removeSchedule, { id }), await host.call(removeSchedule, { id })];
  expect([...answers, await host.call(updateSchedule, { id })].map(({ status }) => status)).toEqual([
    200, 404, 404,
  ]);
});

test("a scheduled task is created, moved, paused and deleted, and outlives a crash", async () => {
  const chat = new ChatClient(host, model);
  const task = (action: string, input = {}): ToolCall => ["manage_scheduled_task", { action, ...input }];
  const daily = {
    name: "询盘日报",
    prompt: "汇总询盘\n只要德国",
    frequency: "daily",
    time_hour: 18,
    time_minute: 30,
  };
  const [created, twice, changed] = await textsOf(
    chat,
    task("create", daily),
    task("create", daily),
    task("create", { ...daily, time_hour: 19 }),
  );
  const task_id = /^ID: (.+)$/m.exec(created ?? "")?.[1];
  expect(created).toMatch(
    /^成功创建定时任务「询盘日报」\nID: .+\n工作空间: .+\n频率: daily\n下次执行: .+ 18:30:00$/,
  );
  expect(twice).toBe(created);
  expect(changed).toBe(
    `Error: 已存在同名活跃任务「询盘日报」(ID: ${task_id})，请勿重复创建。如需修改请使用 update 操作。`,
  );

  const reports = join(host.home, "reports");
  expect(
    await textsOf(
      chat,
      task("update", { task_id, time_hour: 8, workspace_path: "~/reports" }),
      task("update", { task_id, name: "周报", time_hour: 77 }),
      task("list"),
      task("pause", { task_id }),
      task("list", { status_filter: "active" }),
    ),
  ).toEqual([
    `已更新任务「询盘日报」(ID: ${task_id})`,
    "Error: time_hour 必须在 0-23 之间",
    expect.stringMatching(
      /- \[✅\] 询盘日报 .*\n {2}频率: daily \| 下次执行: .+ 0?8:30:00 \| 已执行: 0 次\n.*只要德国$/s,
    ),
    `已暂停任务「询盘日报」(ID: ${task_id})`,
    "没有活跃的定时任务。",
  ]);

  await host.kill();
  host = await TestHost.start({ home: host.home });
  chat.host = host;
  expect(await host.call(listSchedules, {})).toMatchObject({
    data: [{ status: "paused", workspacePath: reports, schedule: { time: { hour: 8, minute: 30 } } }],
  });
  expect(
    await textsOf(chat, task("resume", { task_id }), task("list"), task("delete", { task_id }), task("list")),
  ).toEqual([
    `已恢复任务「询盘日报」(ID: ${task_id})`,
    expect.stringContaining("8:30:00"),
    `已删除任务 (ID: ${task_id})`,
    "当前没有定时任务。",
  ]);
});

test("a task's results go to the channel that was named, or to the chat in which it was asked for", async () => {
  const origin = { kind: "channel", speaker: "owner", name: "Li Mei" } as const;
  const create = async (input: object, answer: object) => {
    const daily = {
      action: "create",
      name: `日报 ${JSON.stringify(input)}`,
      prompt: "汇总",
      frequency: "daily",
    };
    playCalls(model, ["manage_scheduled_task", { ...daily, ...input }]);
    const run = await new ChatClient(host, model, { origin }).say("Every day");
    const { requestId } = await requestOf(run);
    await host.call(resolveChannelPush, { requestId, success: true, message: "", ...answer });
    await run.end();
    const tasks = await host.call(listSchedules, {});
    return tasks.success && tasks.data.find(({ name }) => name === daily.name);
  };
  expect(await create({ output_channel_id: "feishu" }, { channelId: "c1" })).toMatchObject({
    outputChannelId: "c1",
  });
  expect(await create({}, { channelId: "c2", sessionKey: "slack:D1:window" })).toMatchObject({
    outputChannelId: "c2",
    outputSessionKey: "slack:D1:window",
  });
});
