import type { ChannelAddress, ChannelPushRequest, ChannelPushResult } from "../../../shared/runEvents.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { type ChannelPushTexts, channelPushTexts } from "../../shell/i18n/texts/channelPush.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import type { IMChannel, IMSession } from "../store/IMChannel.ts";
import { localDateTime } from "./messageFooter.ts";

const MAX_MESSAGE_LENGTH = 20_000;
const LISTED_SESSIONS = 10;

export interface PushTarget {
  id: string;
  type: "chat" | "user";
  /** The chat that the target is known from. */
  session?: IMSession;
}

export interface ChannelDirectory {
  snapshot(): { channels: IMChannel[]; sessions: IMSession[] };
}

export interface ChannelDelivery {
  send(
    channel: IMChannel,
    content: string,
    title: string | undefined,
    target: PushTarget,
    texts: ChannelPushTexts,
  ): Promise<ChannelPushResult>;
}

type SendRequest = Extract<ChannelPushRequest, { action: "send" }>;

/** Ends a push with a sentence for the agent and the user. */
class PushRefusal extends Error {}

/** Lists the channels for the agent, and sends messages that answer nobody. */
export class ChannelMessagePushService {
  readonly #directory: ChannelDirectory;
  readonly #delivery: ChannelDelivery;

  constructor(directory: ChannelDirectory, delivery: ChannelDelivery) {
    this.#directory = directory;
    this.#delivery = delivery;
  }

  async execute(request: ChannelPushRequest): Promise<ChannelPushResult> {
    const { channels, sessions } = this.#directory.snapshot();
    if (request.action === "list")
      return { success: true, message: formatDirectory(request, channels, sessions) };
    try {
      if (request.action === "recipients") return namedRecipients(request, channels, sessions);
      return await this.#send(request, channels, sessions);
    } catch (error) {
      return { success: false, message: failureText(error) };
    }
  }

  async #send(
    request: SendRequest,
    channels: IMChannel[],
    sessions: IMSession[],
  ): Promise<ChannelPushResult> {
    const content = request.message?.trim() ?? "";
    if (!content) throw new PushRefusal("发送内容不能为空。");
    if (content.length > MAX_MESSAGE_LENGTH && !request.isTaskResult) {
      throw new PushRefusal(`发送内容超过 ${MAX_MESSAGE_LENGTH} 个字符，请缩短后重试。`);
    }
    // The user reads how a task's result went; everything else is for the agent, whose tools speak Chinese.
    const texts = request.isTaskResult ? getTexts(channelPushTexts) : channelPushTexts["zh-CN"];
    const sendBy = async (channel: IMChannel) => {
      const ofChannel = newestFirst(sessions, channel);
      const targets = resolveTargets(channel, ofChannel, request, texts);
      const title = request.title?.trim() || undefined;
      const results = await Promise.all(
        targets.map((target) =>
          this.#delivery
            .send(channel, content, title, target, texts)
            .catch((error) => ({ success: false, message: failureText(error) })),
        ),
      );
      return summaryOf(
        results,
        targets.map((target) => nameOf(target, channel, ofChannel)),
        texts,
      );
    };
    if (request.channel?.trim() || request.targetType) {
      return sendBy(resolveChannel(channels, selectorOf(request, sessions), texts));
    }
    let result: ChannelPushResult | undefined;
    for (const channel of channelsOfUser(channels, sessions)) {
      result = await sendBy(channel);
      if (result.success) break;
    }
    return result ?? sendBy(resolveChannel(channels, undefined, texts));
  }
}

function summaryOf(
  results: ChannelPushResult[],
  names: string[],
  texts: ChannelPushTexts,
): ChannelPushResult {
  const failure = results.find(({ success }) => !success);
  // The agent may have meant somebody else.
  if (!failure) return { success: true, message: `✅ 已发给 ${names.join("、")}` };
  const sent = results.filter(({ success }) => success).length;
  const message =
    sent > 0
      ? format(texts.partlySent, {
          sent,
          count: results.length,
          reason: failure.message || texts.unknownReason,
        })
      : failure.message || texts.noneSent;
  const isUnconfirmed = results.every((result) => result.success || result.isUnconfirmed);
  return { success: false, message, isUnconfirmed };
}

/** Any that knows the user reaches him; first the one in which he has written last. */
function channelsOfUser(channels: IMChannel[], sessions: IMSession[]): IMChannel[] {
  const lastHeard = (channel: IMChannel) =>
    newestFirst(sessions, channel).find(({ userId }) => userId === channel.ownerId)?.lastActiveAt ?? 0;
  return channels
    .filter(({ enabled, ownerId }) => enabled && ownerId)
    .toSorted((a, b) => lastHeard(b) - lastHeard(a));
}

/** A chat's key tells its channel, too. */
function selectorOf({ channel, targetId }: ChannelAddress, sessions: IMSession[]): string | undefined {
  return channel?.trim() || sessions.find(({ key }) => key === targetId?.trim())?.channelId;
}

function resolveChannel(channels: IMChannel[], selector = "", texts: ChannelPushTexts): IMChannel {
  const wanted = selector.trim().toLowerCase();
  const enabled = channels.filter((channel) => channel.enabled);
  const isNamed = ({ id, name }: IMChannel) =>
    id.toLowerCase() === wanted || name.trim().toLowerCase() === wanted;
  const matches = wanted
    ? enabled.filter((channel) => isNamed(channel) || channel.platform.toLowerCase() === wanted)
    : enabled;
  const [match] = matches;
  if (match && matches.length === 1) return match;
  const list = (match ? matches : enabled).map(({ id, name }) => `${name} (${id})`).join("、");
  if (!wanted) {
    throw new PushRefusal(match ? `有多个可用渠道，请指定名称或 ID：${list}` : "当前没有已启用的聊天渠道。");
  }
  if (match) throw new PushRefusal(`“${selector}”匹配到多个渠道，请改用渠道 ID：${list}`);
  const disabled = channels.find(isNamed);
  throw new PushRefusal(
    disabled
      ? format(texts.channelOff, { name: disabled.name })
      : format(texts.channelMissing, { channel: selector, known: list || "无" }),
  );
}

/** `sessions` are those of the channel, newest first. A message that names nobody is for the user himself. */
function resolveTargets(
  channel: IMChannel,
  sessions: IMSession[],
  { targetType, targetId = "" }: ChannelAddress,
  texts: ChannelPushTexts,
): PushTarget[] {
  const id = targetId.trim();
  if (targetType === undefined || targetType === "channel_default") {
    const [owner, chosen] = [ownerTargetsOf(channel, sessions), defaultTargetsOf(channel, sessions)];
    const order = targetType ? [chosen, owner] : [owner, chosen];
    const targets = order.find(({ length }) => length > 0);
    if (targets) return targets;
    throw new PushRefusal(format(texts.noTarget, { name: channel.name }));
  }
  if (!id) throw new PushRefusal(`${targetType} 目标必须提供 target_id。`);
  refuseName(id, sessions);
  if (targetType === "session") return [targetOfSession(namedSession(sessions, id, targetId))];
  return [targetOf(id, targetType, sessions)];
}

/** Who gets the results of scheduled tasks: whom the user has chosen for the channel, else he himself. */
export function recipientsOf(channel: IMChannel, allSessions: IMSession[]): PushTarget[] {
  const sessions = newestFirst(allSessions, channel);
  const chosen = defaultTargetsOf(channel, sessions);
  return chosen.length > 0 ? chosen : ownerTargetsOf(channel, sessions);
}

function ownerTargetsOf({ ownerId }: IMChannel, sessions: IMSession[]): PushTarget[] {
  return ownerId ? [targetOf(ownerId, "user", sessions)] : [];
}

function defaultTargetsOf(channel: IMChannel, sessions: IMSession[]): PushTarget[] {
  return [
    ...distinct(channel.defaultPushChatIds).map((id) => targetOf(id, "chat", sessions)),
    ...distinct(channel.defaultPushUserIds).map((id) => targetOf(id, "user", sessions)),
  ];
}

function targetOf(id: string, type: PushTarget["type"], sessions: IMSession[]): PushTarget {
  const session = sessions.find(({ chatId, userId }) => chatId === id || (type === "user" && userId === id));
  return { id, type, session };
}

/** Who would get the message, and who of them has not been chosen by the user for such messages. */
function namedRecipients(
  request: ChannelAddress,
  channels: IMChannel[],
  sessions: IMSession[],
): ChannelPushResult {
  const texts = channelPushTexts["zh-CN"];
  const channel = resolveChannel(channels, selectorOf(request, sessions), texts);
  const { ownerId = "", defaultPushUserIds, defaultPushChatIds } = channel;
  const own = [ownerId, ...defaultPushUserIds, ...defaultPushChatIds].map((id) => id.trim()).filter(Boolean);
  const isOwn = ({ id, session }: PushTarget) =>
    own.includes(id) || (session?.isDirect === true && own.includes(session.userId));
  const ofChannel = newestFirst(sessions, channel);
  const targets = resolveTargets(channel, ofChannel, request, texts);
  const namesOf = (some: PushTarget[]) => some.map((target) => nameOf(target, channel, ofChannel));
  return {
    success: true,
    message: namesOf(targets).join("、"),
    others: namesOf(targets.filter((target) => !isOwn(target))),
    keys: targets.map(({ id, session }) => `${channel.id}:${session?.isDirect ? session.userId : id}`),
  };
}

/** With those whom he could be taken for: people give themselves whatever name they like. */
function nameOf(target: PushTarget, { ownerId, name }: IMChannel, sessions: IMSession[]): string {
  const { id, session } = target;
  const label = labelOf(target);
  // A customer's agent, which writes to nobody else, is to hear of no other customer.
  if (id === ownerId) return `${label} (用户本人, ${name})`;
  const alike = session?.isDirect ? namesakesOf(label, sessions) : [];
  const others = alike.filter(({ userId }) => ![session?.userId, ownerId].includes(userId));
  const names = new Set(others.map(({ userName }) => userName));
  const heard = localDateTime(session?.lastActiveAt ?? 0);
  const known = names.has(label) ? format(getTexts(channelPushTexts).lastHeard, { name, heard }) : name;
  return [`${label} (${known})`, ...names].join(" ≠ ");
}

/** Who has all words of the name in his own, or the other way round. */
function namesakesOf(name: string, sessions: IMSession[]): IMSession[] {
  const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const words = wordsOf(name);
  return sessions.filter(({ userName }) => {
    const [short = [], long = []] = [words, wordsOf(userName)].toSorted((a, b) => a.length - b.length);
    return short.length > 0 && short.every((word) => long.includes(word));
  });
}

function labelOf({ id, type, session }: PushTarget): string {
  if (type === "user" || session?.isDirect) return session?.userName || id;
  const name = session?.chatName || id;
  // What is meant for one of its members, all others read.
  return session ? format(getTexts(channelPushTexts).group, { name }) : name;
}

function namedSession(sessions: IMSession[], id: string, given: string): IMSession {
  const matches = sessions.filter(
    ({ key, conversationId, chatId }) => key === id || conversationId === id || chatId === id,
  );
  const [match] = matches;
  if (match && matches.length === 1) return match;
  if (match) {
    const keys = matches.map(({ key }) => key).join("、");
    throw new PushRefusal(`目标“${given}”匹配到多个会话，请使用会话 key：${keys}`);
  }
  throw new PushRefusal(`找不到会话“${given}”。可先调用 list 查看可用会话。`);
}

/** No platform finds anybody by his name, and several may have given themselves the same. */
function refuseName(id: string, sessions: IMSession[]): void {
  const isId = ({ key, conversationId, chatId, userId }: IMSession) =>
    [key, conversationId, chatId, userId].includes(id);
  const named = sessions.filter(({ userName, chatName }) => userName === id || chatName === id);
  if (named.length === 0 || sessions.some(isId)) return;
  const alike = new Set([...named, ...namesakesOf(id, sessions)]);
  const keys = [...alike].map(({ key, userName }) => `${key} (${userName})`).join("、");
  const advice = alike.size > 1 ? "。分不清是哪一位就先问用户" : "";
  throw new PushRefusal(`“${id}”是名字，不是 ID。请用 target_type=session 和会话 key：${keys}${advice}`);
}

function targetOfSession(session: IMSession): PushTarget {
  const { isDirect, userId, chatId } = session;
  return isDirect && userId ? { id: userId, type: "user", session } : { id: chatId, type: "chat", session };
}

function formatDirectory(
  { channel: named = "" }: ChannelAddress,
  channels: IMChannel[],
  sessions: IMSession[],
): string {
  if (channels.length === 0) return "当前没有配置聊天渠道。";
  const lines = channels.flatMap((channel) => {
    const { id, name, platform, enabled, status } = channel;
    const ofChannel = newestFirst(sessions, channel);
    const isNamed = [id, name, platform].includes(named.trim());
    const listed = ofChannel.slice(0, isNamed ? undefined : LISTED_SESSIONS);
    const left = ofChannel.length - listed.length;
    const [owner] = ownerTargetsOf(channel, ofChannel);
    const chosen = defaultTargetsOf(channel, ofChannel).map(labelOf);
    return [
      `- ${name} | id=${id} | platform=${platform} | status=${enabled ? status : "disabled"}`,
      `  - 用户本人：${owner ? labelOf(owner) : "尚未指定"}`,
      ...(chosen.length > 0 ? [`  - 用户选定的默认接收人：${chosen.join("、")}`] : []),
      ...(listed.length > 0
        ? listed.map((session) => formatSession(session, channel))
        : ["  - 暂无历史会话"]),
      ...(left > 0 ? [`  - 还有 ${left} 个会话没有列出：list 时填写 channel=${id} 就全部列出`] : []),
    ];
  });
  return [
    "可用渠道与最近会话（这些人来信都自动答复；发给多人时一次全部调用，用户只需确认一次）：",
    ...lines,
  ].join("\n");
}

/** The mark comes first: people give themselves whatever name they like. */
function formatSession(session: IMSession, { ownerId, allowedUsers }: IMChannel): string {
  const { userId, userName, chatName, chatId, key, lastActiveAt, isDirect } = session;
  const person = userId === ownerId ? "用户本人" : allowedUsers.includes(userId) ? "用户允许的人" : "其他人";
  const label = userName || chatName || chatId;
  const mark = isDirect ? person : `群聊，${person}`;
  return `  - [${mark}] ${label} | key=${key} | chat=${chatId} | 最近=${localDateTime(lastActiveAt)}`;
}

function newestFirst(sessions: IMSession[], { id }: IMChannel): IMSession[] {
  return sessions
    .filter(({ channelId }) => channelId === id)
    .toSorted((a, b) => b.lastActiveAt - a.lastActiveAt);
}

function distinct(ids: string[]): string[] {
  return [...new Set(ids.map((id) => id.trim()).filter(Boolean))];
}
