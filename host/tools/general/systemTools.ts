import { randomUUID } from "node:crypto";
import { copyFile } from "node:fs/promises";
import { join } from "node:path";
import { readClipboardText, writeClipboardText } from "../../../desktop/system/clipboard.ts";
import { makeFolder, replaceFile } from "../../../runtime/files/atomicFile.ts";
import {
  lenient,
  makeExactSchema,
  makeRawSchema,
  makeSchema,
  text,
} from "../../../runtime/loop/inputSchema.ts";
import { reachesNothing } from "../../../runtime/loop/Reach.ts";
import { BuiltinAgentProtection } from "../../../shared/BuiltinAgentProtection.ts";
import type { ToolNoticeCard } from "../../../shared/conversation.ts";
import { asText } from "../../../shared/looseValues.ts";
import type { ChannelAddress } from "../../../shared/runEvents.ts";
import { faultOfAgentFile } from "../../../shared/skills/agentFile.ts";
import {
  type BackendToolContext,
  type BackendToolSpec,
  defineBackendTool,
} from "../../agent/tools/BackendToolSpec.ts";
import { otherSpeaker } from "../../agent/tools/otherSpeaker.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import type { NativeNotificationService } from "../../system/NativeNotificationService.ts";
import type { ChannelPushBroker } from "../bridge/FrontendRequestBroker.ts";

const ASKS_AGAIN_MS = 2 * 60_000;
const LONGEST_SHOWN = 200;

export interface SystemToolServices {
  channelPush: ChannelPushBroker;
  notifications: Pick<NativeNotificationService, "send">;
  homeStateDirectory: string;
  /** False when the host runs without a window, perhaps for somebody at another computer. */
  hasDesktop: boolean;
}

/** The tools that reach beyond the conversation. */
export function createSystemTools(
  context: BackendToolContext,
  services: SystemToolServices,
  sentForOthers: Set<string>,
): BackendToolSpec[] {
  return [
    channelMessageTool(context, services.channelPush, sentForOthers),
    // Every later run would know the expert.
    ...(context.rights.learns ? [saveAgentTool(context, services.homeStateDirectory)] : []),
    ...clipboardTools(services.hasDesktop),
    notifyTool(context, services.notifications),
  ];
}

function channelMessageTool(
  { request, emit, rights }: BackendToolContext,
  broker: ChannelPushBroker,
  sentForOthers: Set<string>,
): BackendToolSpec {
  const findRecipients = (address: ChannelAddress) =>
    broker.request({ ...address, action: "recipients" }, request, emit);
  const isForOther = otherSpeaker(request) !== undefined;
  /** A careless model repeats its calls: in one run, and in the next for whoever asks again while he waits. */
  const sent = isForOther ? sentForOthers : new Set<string>();
  return defineBackendTool({
    name: "send_channel_message",
    description:
      "查看 TavoAgent 的聊天渠道和最近会话，或推送消息。不指定目标就发给用户本人；发给别人之前，先用 list 确认是哪个会话。",
    parameters: makeExactSchema(
      {
        action: { type: "string", enum: ["list", "send"] },
        channel: text("渠道名称、ID 或平台名，例如 feishu"),
        message: text("文字，带不了文件（send 必填）"),
        title: text("可选消息标题"),
        target_type: {
          type: "string",
          enum: ["channel_default", "session", "chat", "user"],
          description:
            "不填就是用户本人（“发给我”“提醒我”）；channel_default 是用户为该渠道选定的默认接收人；其余须提供 target_id",
        },
        target_id: text("会话 key，或平台的群聊、用户 ID"),
      },
      ["action"],
    ),
    isForParentOnly: true,
    reach: ({ action }) => ({ posts: action === "send" }),
    async execute({ target_type, target_id, ...input }, signal) {
      // The list and most refusals name the user's other customers.
      if (!rights.hearsMemory && (input.action === "list" || target_id))
        return "Error: 这里只能发给用户本人：不用指定目标。";
      // He need not be where his customers are.
      const address: ChannelAddress = rights.hearsMemory
        ? { channel: input.channel, ...addressOf({ target_type, target_id }) }
        : { channel: undefined };
      // The page's push service says what is wrong with the rest.
      const sender = address.targetType ? undefined : otherSpeaker(request);
      const title = sender && [sender, input.title].filter(Boolean).join(" · ");
      const push = { ...input, ...address, ...(title && { title }) };
      try {
        // A repeated call may name the same person another way.
        const isNamed = input.action === "send" && address.targetType !== undefined;
        const { keys, others = [] } = isNamed ? await findRecipients(address) : {};
        const words = keys ? [keys, input.title, input.message] : push;
        const written = JSON.stringify([request.conversationId, words]);
        if (sent.has(written)) return "这条消息已经发出，没有再发一次。";
        const { success, message, isUnconfirmed } = await broker.request(push, request, emit, signal);
        if (!success && !isUnconfirmed) return `Error: 未发送：${message}`;
        if (input.action === "send") {
          sent.add(written);
          if (isForOther) setTimeout(() => sent.delete(written), ASKS_AGAIN_MS).unref();
        }
        const state = isUnconfirmed ? "unconfirmed" : "sent";
        return others.length > 0 ? { message, notice_card: sentCard(others, state, input.message) } : message;
      } catch (error) {
        const advice = input.action === "send" ? "。消息可能已经发出：先核实，不要直接重发" : "";
        return `渠道推送未完成：${messageOf(error)}${advice}`;
      }
    },
  });
}

/** The user sees who has got what: he may have been asked about none of them. */
function sentCard(recipients: string[], state: "sent" | "unconfirmed", text = ""): ToolNoticeCard {
  const sentMail = {
    isChatMessage: true,
    recipients,
    subject: text.slice(0, LONGEST_SHOWN),
    rejected: [],
    state,
  } as const;
  return { type: "sent-mail", id: randomUUID(), sentMail };
}

/** Whoever names somebody does not mean the user. */
function addressOf(target: { target_type?: ChannelAddress["targetType"]; target_id?: string }) {
  const { target_type: targetType, target_id: targetId } = target;
  return { targetType: targetType ?? (targetId?.trim() ? ("session" as const) : undefined), targetId };
}

function saveAgentTool({ request }: BackendToolContext, homeStateDirectory: string): BackendToolSpec {
  return {
    name: "save_agent",
    description:
      "保存自定义专家/代理配置文件到 ~/.tavo/agents/{name}/AGENT.md。当用户要求创建或修改自定义专家时使用。只需提供名称和内容，路径自动计算。",
    parameters: makeRawSchema(
      {
        name: text("专家名称（小写字母、数字和连字符，如 doc-writer）"),
        content: text("完整的 AGENT.md 内容，包含 YAML frontmatter"),
      },
      ["name", "content"],
    ),
    reach: ({ name }) => ({ keeps: `expert ${asText(name).trim()}` }),
    async execute(input) {
      const name = asText(input.name).trim();
      if (!name) throw new Error("name 不能为空");
      if (!/^[a-z0-9]+(-[a-z0-9]+)*$/.test(name)) {
        throw new Error("专家名称不合法。仅允许小写字母、数字和连字符，且不能以连字符开头或结尾。");
      }
      if (BuiltinAgentProtection.isProtectedName(name, request.protectedAgentNames)) {
        throw new Error(`专家「${name}」是 Tavo 内置专家，不能被修改或覆盖。请使用新的名称创建副本。`);
      }
      const content = asText(input.content);
      const fault = faultOfAgentFile(content);
      if (fault) throw new Error(`专家「${name}」没有保存：${fault}`);
      const folder = join(homeStateDirectory, "agents", name);
      const file = join(folder, "AGENT.md");
      await makeFolder(folder);
      // A model that was to add one rule may have dropped all others.
      await copyFile(file, `${file}.old`).catch(() => {});
      await replaceFile(file, content);
      return `✅ 专家「${name}」已保存到 ${file}\n\n你可以到「专家」查看和管理此 Agent。`;
    },
  };
}

function clipboardTools(hasDesktop: boolean): BackendToolSpec[] {
  const unavailable = () =>
    new Error(`剪贴板 API 不可用（${hasDesktop ? "系统缺少剪贴板程序" : "未在桌面应用中运行"}）`);
  return [
    {
      name: "clipboard_read",
      description: "读取系统剪贴板的文本内容。用于获取用户复制的内容。",
      parameters: makeSchema({}),
      reach: reachesNothing,
      async execute() {
        const text = hasDesktop ? await readClipboardText() : undefined;
        if (text === undefined) throw unavailable();
        return text ? `剪贴板内容:\n${text}` : "剪贴板为空（无文本内容）";
      },
    },
    {
      name: "clipboard_write",
      description: "将文本写入系统剪贴板。用于复制内容供用户粘贴。",
      parameters: makeRawSchema({ text: text("要写入剪贴板的文本") }, ["text"]),
      reach: reachesNothing,
      async execute({ text }) {
        if (!hasDesktop || !(await writeClipboardText(asText(text)))) throw unavailable();
        return "✅ 已写入剪贴板";
      },
    },
  ];
}

function notifyTool(
  { request }: BackendToolContext,
  notifications: SystemToolServices["notifications"],
): BackendToolSpec {
  return defineBackendTool({
    name: "system_notify",
    description: "发送系统桌面通知。用于任务完成提醒或重要信息推送。",
    parameters: makeSchema(
      {
        title: text("通知标题，默认 TavoAgent"),
        message: lenient(text("通知正文内容"), { also: ["body"] }),
      },
      ["message"],
    ),
    reach: reachesNothing,
    async execute({ message, ...input }) {
      const title = [otherSpeaker(request), input.title].filter(Boolean).join(" · ") || "TavoAgent";
      const result = await notifications.send({ title, body: message });
      if (!result.shown) throw new Error(`发送通知失败: ${result.error || result.reason || "unknown error"}`);
      return `✅ 已发送通知: ${title}`;
    },
  });
}
