import { isDeepStrictEqual } from "node:util";
import { flag, lenient, makeSchema, text, type ValueOf } from "../../../runtime/loop/inputSchema.ts";
import type { OutgoingMail, Reach } from "../../../runtime/loop/Reach.ts";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import { mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { WHOM_IT_FINDS } from "../../../shared/runEvents.ts";
import {
  mailsFoundBy,
  type ScheduledTask,
  type ScheduledTaskPatch,
  type TaskSchedule,
} from "../../../shared/schedule.ts";
import {
  type BackendToolContext,
  type BackendToolSpec,
  defineBackendTool,
} from "../../agent/tools/BackendToolSpec.ts";
import type { ScheduledTaskService } from "../../schedules/ScheduledTaskService.ts";
import type { ChannelPushBroker } from "../bridge/FrontendRequestBroker.ts";
import {
  buildSchedule,
  changedSchedule,
  scheduleParameters,
  timesOf,
  withTimeOfDay,
} from "./scheduleInput.ts";

const ACTIONS = ["create", "list", "update", "delete", "pause", "resume"] as const;

/** A task's optional texts, by the parameter that gives each. */
const OPTIONAL_TEXTS = [
  ["description", "description"],
  ["skill_name", "skillName"],
  ["project_id", "projectId"],
  ["workspace_path", "workspacePath"],
  ["output_channel_id", "outputChannelId"],
] as const;

/** An empty text takes the value away from a task. */
const removable = (description: string) => lenient(text(description), { asWritten: true });

const parameters = lenient(
  makeSchema(
    {
      action: { type: "string", enum: ACTIONS, description: "操作类型" },
      name: lenient(text("任务名称"), { also: ["task_name"] }),
      description: removable("任务描述"),
      prompt: text("每次执行时的完整指令（会替换原来的）。要发邮件才写邮箱地址"),
      ...scheduleParameters,
      mails_found_addresses: flag(
        "执行时要给 prompt 之外的地址发邮件（如搜到的客户、来信的人）就设为 true，由用户批准。update 时也给出 name；修改 prompt 后须重新批准",
      ),
      skill_name: removable("技能名称"),
      project_id: removable("所属项目 ID"),
      workspace_path: removable("工作目录，默认当前会话的"),
      output_channel_id: removable("结果推送渠道：发给用户为它选定的默认接收人，没有选定就发给用户本人"),
      task_id: lenient(text("任务 ID（update/delete/pause/resume 时必填）"), { also: ["id"] }),
      status_filter: {
        type: "string",
        enum: ["active", "paused", "all"],
        description: "list 的过滤条件，默认 all",
      },
    },
    ["action"],
  ),
  { read: withTimeOfDay },
);

type TaskInput = ValueOf<typeof parameters>;

/** A task's runs ask nobody, so what they are told to do is judged when the task is made or changed. */
function reachOf(input: TaskInput): Reach {
  const { action, name = "", prompt = "", task_id = "", mails_found_addresses } = input;
  const reach: Reach = action === "list" ? {} : { keeps: name || task_id };
  const recipients = mailAddressesIn(prompt);
  // Without the task's name the user could not know what he allows; `update` refuses that.
  if (mails_found_addresses && name) recipients.push(WHOM_IT_FINDS);
  if (recipients.length > 0) reach.sends = [mailOfTask(recipients, name)];
  return reach;
}

const mailOfTask = (recipients: string[], subject = ""): OutgoingMail => ({
  recipients,
  subject,
  attachments: [],
  isOfTask: true,
});

export function createAutomationTools(
  context: BackendToolContext,
  tasks: ScheduledTaskService,
  channelPush: ChannelPushBroker,
): BackendToolSpec[] {
  const actions = new TaskActions(tasks, context, channelPush);
  return [
    defineBackendTool({
      name: "manage_scheduled_task",
      description: "创建、查看、更新、删除、暂停或恢复定时任务。只需一次的（如“半小时后提醒我”）用 once。",
      parameters,
      reach: reachOf,
      execute: (input) => actions[input.action](input),
    }),
  ];
}

/** Else the user hears the hour that he has named, and the task runs at another. */
function aboutUsualHour({ frequency, time }: TaskSchedule, input: TaskInput): string[] {
  const isUsual = input.frequency && input.time_hour === undefined && time && frequency !== "hourly";
  return isUsual ? [`没有给出 time_hour，所以是 ${time.hour} 点。用户说了别的时间，就用 update 改正`] : [];
}

/** Each answers a text for the model, and changes nothing when it refuses. */
class TaskActions {
  readonly #tasks: ScheduledTaskService;
  readonly #context: BackendToolContext;
  readonly #channelPush: ChannelPushBroker;

  constructor(tasks: ScheduledTaskService, context: BackendToolContext, channelPush: ChannelPushBroker) {
    this.#tasks = tasks;
    this.#context = context;
    this.#channelPush = channelPush;
  }

  async create(input: TaskInput): Promise<string> {
    const { frequency } = input;
    const [name, prompt] = [requireName(input), requirePrompt(input)];
    if (!frequency) throw new Error("缺少有效的执行频率 (frequency)");
    const schedule = buildSchedule(frequency, input);
    const same = await this.#activeTask(name);
    // Models repeat a call, and the user would read that the task could not be created.
    if (same?.prompt === prompt && isDeepStrictEqual(same.schedule, schedule))
      return `已有这个任务，没有再建一个:\n${linesOf(same)}`;
    await this.#assertFreeName(name);
    const task = await this.#tasks.create({
      name,
      description: input.description?.trim() || undefined,
      prompt,
      schedule,
      status: "active",
      skillName: input.skill_name || undefined,
      projectId: input.project_id || undefined,
      outputChannelId: input.output_channel_id || undefined,
      mailsFound: input.mails_found_addresses ?? false,
      isFromStranger: !this.#context.rights.speaksForUser,
      workspacePath: this.#folderIn(input) ?? this.#context.request.workspacePath,
    });
    return [
      `成功创建定时任务「${name}」`,
      `ID: ${task.id}`,
      `工作空间: ${task.workspacePath}`,
      `频率: ${timesOf(schedule)}`,
      `下次执行: ${nextRunOf(task)}`,
      ...(["once", "manual"].includes(frequency) ? [] : ["会一直重复：只要一次，就用 update 改成 once"]),
      ...aboutUsualHour(schedule, input),
      "只在 TavoAgent 运行时执行（可以关闭窗口，不能退出）：告诉用户",
      ...(await this.#recipientsOf(task)),
      ...(await this.#othersThan(task)),
    ].join("\n");
  }

  async list({ status_filter: filter = "all" }: TaskInput): Promise<string> {
    const tasks = (await this.#tasks.list()).filter(({ status }) => filter === "all" || status === filter);
    if (tasks.length > 0) return [`定时任务列表 (${tasks.length} 个):`, "", ...tasks.map(linesOf)].join("\n");
    if (filter === "all") return "当前没有定时任务。";
    return filter === "active" ? "没有活跃的定时任务。" : "没有已暂停的定时任务。";
  }

  async update(input: TaskInput): Promise<string> {
    const task = await this.#find(input);
    const { name, prompt, mails_found_addresses: mailsFound } = input;
    if (mailsFound) requireName(input);
    const patch: ScheduledTaskPatch = { name, prompt, schedule: changedSchedule(task.schedule, input) };
    if (patch.name && patch.name !== task.name) await this.#assertFreeName(patch.name);
    for (const [parameter, member] of OPTIONAL_TEXTS) {
      if (input[parameter] !== undefined) patch[member] = input[parameter].trim();
    }
    if (patch.prompt) patch.isFromStranger = !this.#context.rights.speaksForUser;
    // What the user has allowed was for what the task did before.
    if (prompt || input.skill_name || mailsFound !== undefined) patch.mailsFound = mailsFound ?? false;
    if (patch.workspacePath) patch.workspacePath = this.#folderIn(input);
    // The folder of its present project would take the place of the new one.
    if (patch.workspacePath && patch.workspacePath !== task.workspacePath) patch.projectId ??= null;
    const updated = await this.#tasks.update(task.id, patch);
    if (!updated) throw new Error(`任务「${task.name}」已被删除`);
    const recipients = patch.outputChannelId ? await this.#recipientsOf(updated) : [];
    const news = `已更新任务「${task.name}」，下次执行: ${nextRunOf(updated)}。名称或描述不再相符时请一并修改:`;
    const hour = aboutUsualHour(updated.schedule, input);
    return [news, linesOf(updated), ...hour, ...recipients].join("\n");
  }

  async delete(input: TaskInput): Promise<string> {
    const { id } = await this.#find(input);
    await this.#tasks.remove(id);
    return `已删除任务 (ID: ${id})`;
  }

  async pause(input: TaskInput): Promise<string> {
    const { id, name } = await this.#find(input);
    await this.#tasks.update(id, { status: "paused" });
    return `已暂停任务「${name}」(ID: ${id})`;
  }

  async resume(input: TaskInput): Promise<string> {
    const { id, name } = await this.#find(input);
    await this.#tasks.update(id, { status: "active" });
    return `已恢复任务「${name}」(ID: ${id})`;
  }

  /** Whoever wants a task at another time may get a second one, and both would do the work. */
  async #othersThan({ id }: ScheduledTask): Promise<string[]> {
    const others = (await this.#tasks.list()).filter((task) => task.nextRunAt && task.id !== id);
    const names = others.map(({ name, schedule }) => `「${name}」(${timesOf(schedule)})`).join("、");
    return names ? [`另有任务: ${names}。用户若是要改其中一个，请删除这个新任务，改用 update`] : [];
  }

  /** The user should hear now that nobody can get the results, and not when the first one is due. */
  async #recipientsOf({ outputChannelId: channel }: ScheduledTask): Promise<string[]> {
    const { request, emit, rights } = this.#context;
    if (!channel && rights.isShown) return [];
    if (!channel)
      return [
        "结果只显示在 TavoAgent 的窗口里，用户在别处收不到：他在聊天渠道里要的，就用 update 设置 output_channel_id",
      ];
    const question = { action: "recipients", channel, targetType: "channel_default" } as const;
    const { success, message } = await this.#channelPush.request(question, request, emit);
    return [success ? `结果发给: ${message}` : `结果目前发不出去，请告诉用户: ${message}`];
  }

  /** Written as for a file tool: from the conversation's folder on. */
  #folderIn(input: TaskInput): string | undefined {
    const path = input.workspace_path?.trim();
    return path && absolutePath(this.#context.workspacePath, path);
  }

  async #find(input: TaskInput): Promise<ScheduledTask> {
    const { action, task_id, name } = input;
    const id = required(task_id ?? (action === "update" ? undefined : name), "缺少 task_id");
    const tasks = await this.#tasks.list();
    // Its name says which one is meant, as long as no other has it.
    const named = tasks.filter(({ name }) => name === id);
    const task = tasks.find((each) => each.id === id) ?? (named.length === 1 ? named[0] : undefined);
    if (task) return task;
    const known = tasks.map(linesOf).join("\n") || "没有任务";
    throw new Error(`找不到任务 (ID: ${id})。现有:\n${known}`);
  }

  /** A reminder that is over is in no other's way. */
  async #activeTask(name: string): Promise<ScheduledTask | undefined> {
    const active = (await this.#tasks.list()).filter(({ status }) => status === "active");
    return active.find(
      (task) => task.name === name && (task.nextRunAt || task.schedule.frequency !== "once"),
    );
  }

  async #assertFreeName(name: string): Promise<void> {
    const twin = await this.#activeTask(name);
    if (!twin) return;
    throw new Error(`已存在同名活跃任务，请勿重复创建。如需修改请使用 update 操作:\n${linesOf(twin)}`);
  }
}

/** What only some of the actions need. */
function required(value: string | undefined, refusal: string): string {
  if (!value) throw new Error(refusal);
  return value;
}

const requireName = ({ name }: TaskInput) => required(name, "缺少任务名称 (name)");
const requirePrompt = ({ prompt }: TaskInput) => required(prompt, "缺少执行指令 (prompt)");

/** All that can be changed, or a change would take away what it does not know. */
function linesOf(task: ScheduledTask): string {
  const { id, name, status, schedule, totalRuns, prompt } = task;
  const texts = OPTIONAL_TEXTS.flatMap(([parameter, member]) =>
    task[member] ? `  ${parameter}: ${task[member]}` : [],
  );
  return [
    `- [${status === "active" ? "✅" : "⏸\ufe0f"}] ${name} (ID: ${id})`,
    `  频率: ${timesOf(schedule)} | 下次执行: ${nextRunOf(task)} | 已执行: ${totalRuns} 次`,
    ...texts,
    ...(mailsFoundBy(task) ? ["  mails_found_addresses: true"] : []),
    `  prompt: ${prompt.replace(/\n(?=.)/g, "\n    ")}`,
  ].join("\n");
}

function nextRunOf({ nextRunAt }: ScheduledTask): string {
  if (nextRunAt === undefined) return "无";
  const time = new Date(nextRunAt);
  // Models miscount: "next Tuesday" soon is a Wednesday.
  return `${time.toLocaleDateString("zh-CN", { weekday: "short" })} ${time.toLocaleString("zh-CN")}`;
}
