import type { ChatToolCall } from "../../../shared/conversation.ts";
import { inPlainSight } from "../../../shared/ownWords.ts";
import type { RunOrigin } from "../../../shared/RunOrigin.ts";
import { rightsOf } from "../../../shared/runRights.ts";
import { runChatTurn } from "../../chat/runChatTurn.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { sentLines, unsentLines } from "../../conversations/messages/unsentLines.ts";
import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { format, getLocale, type Locale, languageOf } from "../../shell/i18n/language.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { UnconfirmedError } from "../outbound/BaseAdapter.ts";
import { messageFooter } from "../outbound/messageFooter.ts";
import { getAdapter } from "../outbound/platforms.ts";
import {
  addProcessingReaction,
  type DeliveryResult,
  deliver,
  type ReplyHandle,
  sendFinal,
  sendThinking,
  textsFor,
} from "../outbound/replyDelivery.ts";
import { channelWithId, useIMChannelStore } from "../store/channelStore.ts";
import type { ChannelStatus, IMChannel, IMSession } from "../store/IMChannel.ts";
import { pinWorkspace } from "../store/storeUpkeep.ts";
import { AgentRunSupervisor } from "./AgentRunSupervisor.ts";
import { ChatLanes } from "./ChatLanes.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";
import { noteRefused } from "./noteRefused.ts";
import { owedAnswers } from "./owedAnswers.ts";
import { conversationTitleOf, sessionMapper } from "./SessionMapper.ts";
import { nameInTime, nameOfUser, withMentionedNames } from "./userNames.ts";
import { splitQuoted, withQuoted } from "./withQuoted.ts";

const log = createLogger("IMChannel");

const DUPLICATE_WINDOW_MS = 30 * 60_000;
const SWEEP_PERIOD_MS = 5 * 60_000;
const AGENT_LONG_RUNNING_NOTICE_MS = 60_000;
const LONGEST_ERROR = 100;

/** Makes agent runs of the messages that chat platforms bring, and answers in the chats they came from. */
export class IMChannelRouter {
  readonly #recentMessages = new Map<string, number>();
  readonly #supervisor = new AgentRunSupervisor(AGENT_LONG_RUNNING_NOTICE_MS);
  /** The language of each chat, for what says nothing in any. */
  readonly #locales = new Map<string, Locale>();
  #lanes = this.#openLanes();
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
    const closing = this.#lanes.close();
    this.#lanes = this.#openLanes();
    this.#recentMessages.clear();
    log.info("Router stopped");
    await Promise.all((await closing).map(tellDropped));
  }

  dispatchMessage(received: NormalizedIMMessage): void {
    if (this.#isDuplicate(received)) {
      log.info("Duplicate message skipped");
      return;
    }
    const channel = channelOf(received);
    if (!channel) return;
    const key = sessionMapper.peekSessionKey(received);
    const sentBefore = useIMChannelStore.getState().sessions[key]?.sentMeanwhile;
    const message = { ...received, sentBefore, locale: this.#localeOf(received) };
    const handle = handleOf(message, channel);
    if (!isAllowed(message, channel)) refuse(message, channel, handle);
    else if (message.isUnreadable) void sendFinal(handle, { content: textsFor(handle).onlyPlainText });
    else {
      owedAnswers.add(message, handle);
      this.#lanes.add(key, message);
    }
  }

  #localeOf({ channelId, chatId, text }: NormalizedIMMessage): Locale {
    const chat = JSON.stringify([channelId, chatId]);
    const { words } = splitQuoted(text);
    const locale = languageOf(words.replace(/^\/\w+/, "")) ?? this.#locales.get(chat) ?? getLocale();
    this.#locales.set(chat, locale);
    return locale;
  }

  /** A message that a platform delivers again has the same id and text; some platforms give no id. */
  #isDuplicate({ platform, channelId, chatId, senderId, text, replyContext }: NormalizedIMMessage): boolean {
    const key = JSON.stringify([platform, channelId, replyContext.messageId, chatId, senderId, text]);
    const time = this.#recentMessages.get(key);
    if (time !== undefined && Date.now() - time < DUPLICATE_WINDOW_MS) return true;
    this.#recentMessages.set(key, Date.now());
    return false;
  }

  #openLanes(): ChatLanes {
    return new ChatLanes({
      isCommand: (message) => sessionMapper.isCommand(message),
      onWaiting: (message, running, position) => {
        const channel = channelOf(message);
        const handle = channel && handleOf(message, channel);
        if (handle)
          void sendFinal(handle, { content: format(textsFor(handle).waiting, { running, position }) });
      },
      answer: async (message, parts) => {
        await this.#process(message);
        for (const part of parts) owedAnswers.settle(part);
      },
    });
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
      const { failed, failedBecause } = textsFor(handle);
      const reason = text.length > LONGEST_ERROR ? `${text.slice(0, LONGEST_ERROR)}...` : text;
      // What is wrong here is nothing for a customer.
      const isStranger = speakerOf(message, channel) === "stranger";
      const content = isStranger ? failed : format(failedBecause, { reason });
      void sendFinal(handle, { content });
    }
  }

  async #answer(message: NormalizedIMMessage, channel: IMChannel, handle: ReplyHandle): Promise<void> {
    const texts = textsFor(handle);
    const workspacePath = await resolveChannelWorkspace(channel);
    const workspacePaths = workspacePath ? [workspacePath] : [];
    const resolution = sessionMapper.resolve(message, { ...channel, workspacePaths }, channel.capability);
    const { session, isNew, isReset, isRecovered, hasRecoverableSession } = resolution;
    if (isNew && message.senderId) void nameSender(session, channel);
    if (isReset) return sendNotice(handle, texts.sessionResetConfirm);
    if (isRecovered) {
      const context = await summaryOf(session);
      return sendNotice(handle, format(texts.sessionRecovered, { context }));
    }
    const { sentMeanwhile = "" } = session;
    // His words answer nothing that has come since he wrote them, nor what an earlier message of his has answered.
    const { sentBefore } = message;
    const quoted = sentBefore && sentMeanwhile.startsWith(sentBefore) ? sentBefore : undefined;
    if (quoted) {
      const rest = sentMeanwhile.slice(quoted.length).trim() || undefined;
      useIMChannelStore.getState().upsertSession(session.key, { ...session, sentMeanwhile: rest });
    }
    // The run has an acknowledgement of its own.
    if (hasRecoverableSession) void sendFinal(handle, { content: texts.sessionExpiredHint });

    // The run waits for neither; but the answer must not overtake the acknowledgement.
    const isMarked = getAdapter(message.platform)?.config.supportsMessageUpdate;
    const reaction = isMarked ? addProcessingReaction(handle) : undefined;
    const acknowledgement = isMarked ? undefined : sendThinking(handle);
    try {
      const [text, name] = await Promise.all([
        withMentionedNames(message.text, channel),
        nameInTime(message.senderId, channel),
      ]);
      const words = inPlainSight(withQuoted(quoted, text));
      const origin: RunOrigin = {
        kind: "channel",
        speaker: speakerOf(message, channel),
        name: name ?? (session.userId === message.senderId ? session.userName : message.senderName),
        ...(!message.isDirect && { isInGroup: true }),
      };
      const { word, hearsMemory } = rightsOf(origin);
      const isUserAlone = word === "asked";
      const run = runChatTurn(session.conversationId, words, workspacePath, { origin });
      const outcome = await this.#supervisor.wait(run, () => notifyLongRunning(handle));
      await acknowledgement;
      if (outcome === "stopped" || outcome === "silent") {
        const { runStopped, answeredWithoutText } = texts;
        await deliver(handle, { content: outcome === "stopped" ? runStopped : answeredWithoutText });
        return;
      }
      const { answer, calls, undone } = outcome;
      const unsent = unsentLines(hearsMemory ? calls : withoutTries(calls), handle.locale);
      const sent = isUserAlone ? sentLines(calls, handle.locale) : [];
      await deliver(handle, {
        content: [answer, ...sent, ...unsent, ...(isUserAlone ? undone : [])].join("\n\n"),
        footer: messageFooter(),
      });
    } finally {
      void reaction?.then((remove) => remove?.());
    }
  }
}

export const imChannelRouter = new IMChannelRouter();

/** A stranger's run can write to nobody but the user: once it has, a failed try means nothing. */
function withoutTries(calls: readonly ChatToolCall[]): readonly ChatToolCall[] {
  const isPush = ({ name }: ChatToolCall) => name === "send_channel_message";
  return calls.some((call) => isPush(call) && !call.isError) ? calls.filter((call) => !isPush(call)) : calls;
}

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

function handleOf({ platform, replyContext, locale }: NormalizedIMMessage, { id }: IMChannel): ReplyHandle {
  return { platform, replyContext, channelId: id, locale };
}

/** The user gets to see what was written. Its sender is told once what he needs to be let in; never before a whole group. */
function refuse(message: NormalizedIMMessage, channel: IMChannel, handle: ReplyHandle): void {
  if (!message.isDirect && !message.isMention) return;
  if (!noteRefused(message, channel)) return;
  const content = format(textsFor(handle).senderNotAllowed, { id: message.senderId });
  void sendFinal(handle, { content });
}

/** One that was switched off meanwhile has nothing to report. */
function report({ id }: IMChannel, status: ChannelStatus, error?: string): void {
  if (channelWithId(id)?.enabled) useIMChannelStore.getState().setChannelStatus(id, status, error);
}

async function tellDropped(messages: NormalizedIMMessage[]): Promise<void> {
  const newest = messages.at(-1);
  const channel = newest && channelOf(newest);
  if (channel) await tellStopped(handleOf(newest, channel));
  for (const message of messages) owedAnswers.settle(message);
}

function tellStopped(handle: ReplyHandle): Promise<DeliveryResult> {
  return sendFinal(handle, { content: textsFor(handle).runStopped });
}

async function sendNotice(handle: ReplyHandle, content: string): Promise<void> {
  await sendThinking(handle);
  await sendFinal(handle, { content });
}

function notifyLongRunning(handle: ReplyHandle): void {
  log.info(`Agent still running after ${AGENT_LONG_RUNNING_NOTICE_MS / 1000}s`);
  if (handle.platform === "wechat") void sendFinal(handle, { content: textsFor(handle).longRunning });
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

/** On some platforms a message names its sender by an id alone. */
async function nameSender({ key, userId }: IMSession, channel: IMChannel): Promise<void> {
  const name = await nameOfUser(userId, channel);
  const { sessions, upsertSession } = useIMChannelStore.getState();
  const session = sessions[key];
  if (!name || !session) return;
  upsertSession(key, { ...session, userName: name });
  const { renameConversation } = useChatStore.getState();
  renameConversation(session.conversationId, conversationTitleOf(name, session.chatName));
  log.info(`Resolved user name: ${userId} → ${name}`);
}
