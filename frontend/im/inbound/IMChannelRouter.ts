import { inPlainSight } from "../../../shared/ownWords.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { UnconfirmedError } from "../outbound/BaseAdapter.ts";
import { messageFooter } from "../outbound/messageFooter.ts";
import { feishuAdapter, getAdapter } from "../outbound/platforms.ts";
import {
  addProcessingReaction,
  type DeliveryResult,
  deliver,
  type ReplyHandle,
  sendFinal,
  sendThinking,
} from "../outbound/replyDelivery.ts";
import { withToken } from "../outbound/TokenManager.ts";
import { channelWithId, useIMChannelStore } from "../store/channelStore.ts";
import type { ChannelStatus, IMChannel, IMSession } from "../store/IMChannel.ts";
import { pinWorkspace } from "../store/storeUpkeep.ts";
import { AgentRunSupervisor } from "./AgentRunSupervisor.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";
import { owedAnswers } from "./owedAnswers.ts";
import { runChatTurn } from "./runChatTurn.ts";
import { conversationTitleOf, sessionMapper } from "./SessionMapper.ts";

const log = createLogger("IMChannel");

const DUPLICATE_WINDOW_MS = 30 * 60_000;
const SWEEP_PERIOD_MS = 5 * 60_000;
const MAX_CONCURRENT_IM = 5;
const MAX_SESSION_QUEUE = 5;
const AGENT_LONG_RUNNING_NOTICE_MS = 60_000;
const LONGEST_ERROR = 100;

const NO_TEXT_FALLBACK = "我这边已经处理完了，但没有生成可发送的文字回复。你可以再发一次，我会继续处理。";

/** What is being worked on, and what waits. A router that stops leaves its own behind: late ends don't reach the next. */
class Lanes {
  running = 0;
  /** Chats with a message in work: each has one at a time. */
  readonly active = new Set<string>();
  readonly waitingInSession = new Map<string, NormalizedIMMessage[]>();
  /** For a free place, oldest first. */
  waiting: NormalizedIMMessage[] = [];
}

/** Makes one agent run of each message that a chat platform brings, and answers in the chat it came from. */
export class IMChannelRouter {
  readonly #recentMessages = new Map<string, number>();
  readonly #refusedSenders = new Set<string>();
  readonly #supervisor = new AgentRunSupervisor(AGENT_LONG_RUNNING_NOTICE_MS);
  readonly #inWork = new Set<Promise<void>>();
  #lanes = new Lanes();
  #sweep: ReturnType<typeof setInterval> | undefined;

  start(): void {
    for (const handle of owedAnswers.takeLeft()) void tellStopped(handle);
    this.#sweep ??= setInterval(() => {
      sessionMapper.cleanup();
      for (const [key, time] of this.#recentMessages) {
        if (Date.now() - time > DUPLICATE_WINDOW_MS) this.#recentMessages.delete(key);
      }
    }, SWEEP_PERIOD_MS);
    log.info("Router started");
  }

  /** Resolves when what is in work has its answer, and those who wait know that they get none. */
  async stop(): Promise<void> {
    clearInterval(this.#sweep);
    this.#sweep = undefined;
    const { waiting, waitingInSession } = this.#lanes;
    this.#lanes = new Lanes();
    this.#recentMessages.clear();
    log.info("Router stopped");
    const dropped = [...waiting, ...[...waitingInSession.values()].flat()];
    await Promise.all([...this.#inWork, ...dropped.map(tellDropped)]);
  }

  dispatchMessage(message: NormalizedIMMessage): void {
    if (this.#isDuplicate(message)) {
      log.info("Duplicate message skipped");
      return;
    }
    const channel = channelOf(message);
    if (!channel) return;
    if (!isAllowed(message, channel)) this.#refuse(message, channel);
    else if (message.isUnreadable) {
      void sendFinal(handleOf(message, channel), { content: getTexts(imChannelTexts).onlyPlainText });
    } else this.#accept(message, channel);
  }

  /** A message that a platform delivers again has the same id and text; some platforms give no id. */
  #isDuplicate({ platform, channelId, chatId, senderId, text, replyContext }: NormalizedIMMessage): boolean {
    const key = JSON.stringify([platform, channelId, replyContext.messageId, chatId, senderId, text]);
    const time = this.#recentMessages.get(key);
    if (time !== undefined && Date.now() - time < DUPLICATE_WINDOW_MS) return true;
    this.#recentMessages.set(key, Date.now());
    return false;
  }

  /** Tells a stranger once what he needs to be let in; never before a whole group. */
  #refuse(message: NormalizedIMMessage, channel: IMChannel): void {
    const key = `${channel.id}:${message.senderId}`;
    if (!message.isDirect || this.#refusedSenders.has(key)) return;
    this.#refusedSenders.add(key);
    const content = format(getTexts(imChannelTexts).senderNotAllowed, { id: message.senderId });
    void sendFinal(handleOf(message, channel), { content });
  }

  #accept(message: NormalizedIMMessage, channel: IMChannel): void {
    const lanes = this.#lanes;
    const key = sessionMapper.peekSessionKey(message);
    const queue = lanes.waitingInSession.get(key) ?? [];
    if (queue.length >= MAX_SESSION_QUEUE) {
      log.warn("Session queue full, dropping message");
      void sendNotice(handleOf(message, channel), getTexts(imChannelTexts).sessionQueueFull);
      return;
    }
    owedAnswers.add(message, handleOf(message, channel));
    if (lanes.active.has(key)) {
      lanes.waitingInSession.set(key, [...queue, message]);
      return;
    }
    if (lanes.running >= MAX_CONCURRENT_IM) {
      log.info("Concurrency limit reached, queueing message");
      lanes.waiting.push(message);
      void sendNotice(
        handleOf(message, channel),
        `收到！当前有 ${lanes.running} 个请求正在处理，你的请求已排队（第 ${lanes.waiting.length} 位），请稍候。`,
      );
      return;
    }
    lanes.active.add(key);
    lanes.running++;
    // What the chat has written before comes before what it will write now.
    const { earlier = [], others = [] } = Object.groupBy(lanes.waiting, (waiting) =>
      sessionMapper.peekSessionKey(waiting) === key ? "earlier" : "others",
    );
    lanes.waiting = others;
    lanes.waitingInSession.set(key, earlier);
    const work = this.#work(lanes, key, message).finally(() => this.#inWork.delete(work));
    this.#inWork.add(work);
  }

  /** Works off one chat's messages in one place, and then leaves it to whoever waits. */
  async #work(lanes: Lanes, key: string, first: NormalizedIMMessage): Promise<void> {
    for (let message: NormalizedIMMessage | undefined = first; message; ) {
      await this.#process(message);
      owedAnswers.settle(message);
      const [next, ...others] = lanes.waitingInSession.get(key) ?? [];
      if (others.length > 0) lanes.waitingInSession.set(key, others);
      else lanes.waitingInSession.delete(key);
      message = lanes === this.#lanes ? next : undefined;
    }
    lanes.active.delete(key);
    lanes.running--;
    if (lanes !== this.#lanes) return;
    while (lanes.running < MAX_CONCURRENT_IM && lanes.waiting.length > 0) {
      const message = lanes.waiting.shift() as NormalizedIMMessage;
      const channel = channelOf(message);
      if (channel) this.#accept(message, channel);
      else owedAnswers.settle(message);
    }
  }

  /** Never fails: whatever happens, the chat must be free for its next message. */
  async #process(message: NormalizedIMMessage): Promise<void> {
    // It may have been switched off, or bound anew, while the message waited.
    const channel = channelOf(message);
    if (!channel) return;
    const handle = handleOf(message, channel);
    try {
      await this.#answer(message, channel, handle);
      report(channel, "connected");
      log.info(`Completed: ${message.senderName} in ${message.platform}`);
    } catch (error) {
      const text = failureText(error);
      log.error("A message was not answered", error);
      report(channel, "error", text);
      // He most likely has his answer, and would not know which of the two holds.
      if (error instanceof UnconfirmedError) return;
      const shown = text.length > LONGEST_ERROR ? `${text.slice(0, LONGEST_ERROR)}...` : text;
      void sendFinal(handle, { content: `Tavo 处理出错: ${shown}` });
    }
  }

  async #answer(message: NormalizedIMMessage, channel: IMChannel, handle: ReplyHandle): Promise<void> {
    const texts = getTexts(imChannelTexts);
    const workspacePath = await resolveChannelWorkspace(channel);
    const workspacePaths = workspacePath ? [workspacePath] : [];
    const resolution = sessionMapper.resolve(message, { ...channel, workspacePaths }, channel.capability);
    const { session, isNew, isReset, isRecovered, hasRecoverableSession } = resolution;
    if (isNew && message.platform === "feishu" && message.senderId) void nameFeishuUser(session, channel);
    if (isReset) return sendNotice(handle, texts.sessionResetConfirm);
    if (isRecovered) {
      const context = await summaryOf(session);
      return sendNotice(handle, format(texts.sessionRecovered, { context }));
    }
    // The run has an acknowledgement of its own.
    if (hasRecoverableSession) void sendFinal(handle, { content: texts.sessionExpiredHint });

    // The run waits for neither; but the answer must not overtake the acknowledgement.
    const isMarked = getAdapter(message.platform)?.config.supportsMessageUpdate;
    const reaction = isMarked ? addProcessingReaction(handle) : undefined;
    const acknowledgement = isMarked ? undefined : sendThinking(handle);
    try {
      const run = runChatTurn(session.conversationId, inPlainSight(message.text), workspacePath, {
        origin: { kind: "channel", speaker: speakerOf(message, channel) },
      });
      const outcome = await this.#supervisor.wait(run, () => notifyLongRunning(handle));
      await acknowledgement;
      await deliver(
        handle,
        outcome === "stopped"
          ? { content: texts.runStopped }
          : outcome === "silent"
            ? { content: NO_TEXT_FALLBACK }
            : { content: outcome.answer, footer: messageFooter() },
      );
    } finally {
      void reaction?.then((remove) => remove?.());
    }
  }
}

export const imChannelRouter = new IMChannelRouter();

/** The channel that a message belongs to, while it is switched on. */
function channelOf({ platform, channelId }: NormalizedIMMessage): IMChannel | undefined {
  const channels = useIMChannelStore.getState().getChannelsByPlatform(platform);
  return channels.find(({ id, enabled }) => enabled && (channelId === undefined || id === channelId));
}

function isAllowed(message: NormalizedIMMessage, channel: IMChannel): boolean {
  return channel.allowedUsers.length === 0 || speakerOf(message, channel) !== "stranger";
}

function speakerOf({ senderId }: NormalizedIMMessage, { allowedUsers, ownerId }: IMChannel) {
  if (senderId === ownerId) return "owner";
  return allowedUsers.includes(senderId) ? "known" : "stranger";
}

function handleOf({ platform, replyContext }: NormalizedIMMessage, { id }: IMChannel): ReplyHandle {
  return { platform, replyContext, channelId: id };
}

/** One that was switched off meanwhile has nothing to report. */
function report({ id }: IMChannel, status: ChannelStatus, error?: string): void {
  if (channelWithId(id)?.enabled) useIMChannelStore.getState().setChannelStatus(id, status, error);
}

async function tellDropped(message: NormalizedIMMessage): Promise<void> {
  const channel = channelOf(message);
  if (channel) await tellStopped(handleOf(message, channel));
  owedAnswers.settle(message);
}

function tellStopped(handle: ReplyHandle): Promise<DeliveryResult> {
  return sendFinal(handle, { content: getTexts(imChannelTexts).runStopped });
}

async function sendNotice(handle: ReplyHandle, content: string): Promise<void> {
  await sendThinking(handle);
  await sendFinal(handle, { content });
}

function notifyLongRunning(handle: ReplyHandle): void {
  log.info(`Agent still running after ${AGENT_LONG_RUNNING_NOTICE_MS / 1000}s`);
  if (handle.platform === "wechat") void sendFinal(handle, { content: getTexts(imChannelTexts).longRunning });
}

/** The platform's own folder; where it can't be made, another that is there. */
async function resolveChannelWorkspace(channel: IMChannel): Promise<string | null> {
  try {
    return await pinWorkspace(channel);
  } catch (error) {
    log.warn("The channel's workspace could not be made", error);
    const configured = channel.workspacePaths.find((path) => path.trim());
    return configured ?? useWorkspaceStore.getState().currentPath ?? (await homeDir().catch(() => null));
  }
}

async function summaryOf({ conversationId }: IMSession): Promise<string> {
  await useChatStore.getState().loadConversation(conversationId);
  return sessionMapper.getSessionContext(conversationId);
}

/** The message names its sender by an id alone. */
async function nameFeishuUser({ key, userId }: IMSession, channel: IMChannel): Promise<void> {
  try {
    const name = await withToken(channel, (token) => feishuAdapter.resolveUserName(token, userId));
    const { sessions, upsertSession } = useIMChannelStore.getState();
    const session = sessions[key];
    if (!name || !session) return;
    upsertSession(key, { ...session, userName: name });
    const { renameConversation } = useChatStore.getState();
    renameConversation(session.conversationId, conversationTitleOf(name, session.chatName));
    log.info(`Resolved Feishu user name: ${userId} → ${name}`);
  } catch (error) {
    log.warn("The name of a Feishu user could not be read", error);
  }
}
