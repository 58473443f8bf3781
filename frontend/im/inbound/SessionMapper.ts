import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { ARCHIVE_LIFETIME_MS } from "../store/channelPersistence.ts";
import { isExpired, useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel, IMSession } from "../store/IMChannel.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";

/**
 * A message that begins with a reset phrase ends the chat's conversation; one that begins with a continue phrase goes
 * back to the previous conversation. The phrases are long, because "继续" alone ("continue") begins many ordinary
 * requests.
 */
const RESET_PATTERNS = ["/reset", "开始新对话"];
const CONTINUE_PATTERNS = ["/continue", "继续上次对话"];

/**
 * All chats are stored in one entry of the page's storage. It has room for some 10,000; beyond that, no change would be
 * saved.
 */
const MOST_CHATS = 5000;
const LONGEST_NAME = 30;
const SUMMARY_LENGTH = 50;

export interface SessionResolution {
  session: IMSession;
  /** The message has begun a new conversation. */
  isNew: boolean;
  /** The sender asked for a new conversation, for instance with "/reset". */
  isReset?: boolean;
  /** The sender asked for the previous conversation, for instance with "/continue", and has it back. */
  isRecovered?: boolean;
  /** A new conversation was begun without the sender's asking. With "/continue" he can go back to the previous one. */
  hasRecoverableSession?: boolean;
}

/** Decides which conversation a chat's message belongs to. In a group every sender has one of his own. */
export class SessionMapper {
  /**
   * The key under which the store has the message's chat. In a group's thread each sender has a key, and so a
   * conversation, of his own: a customer's conversation must not contain what the user has read in his. In a direct
   * chat, all threads share one conversation.
   */
  peekSessionKey(message: NormalizedIMMessage): string {
    const { threadId } = message.replyContext;
    return threadId && !message.isDirect
      ? `${chatKeyOf(message)}:${threadId}:${message.senderId}`
      : windowKeyOf(message);
  }

  /** Whether the message asks for a new conversation or for the previous one. */
  isCommand({ text }: NormalizedIMMessage): boolean {
    return beginsWithAny(text, [...RESET_PATTERNS, ...CONTINUE_PATTERNS]);
  }

  /** Whether the message asks for a new conversation. */
  isReset({ text }: NormalizedIMMessage): boolean {
    return beginsWithAny(text, RESET_PATTERNS);
  }

  /** Finds or creates the session that the message belongs to. `capability` says what its sender may do. */
  resolve(message: NormalizedIMMessage, channel: IMChannel, capability: string): SessionResolution {
    const store = useIMChannelStore.getState();
    const key = this.peekSessionKey(message);
    const windowKey = windowKeyOf(message);

    const live = sessionAt(store.sessions, key);
    const archive = () => {
      // If the user has deleted the conversation, the sender could not go back to it, so the session is not archived.
      if (live && hasConversation(live)) store.archiveSession(windowKey, live);
      store.removeSession(key);
    };
    const begin = () => {
      const session = createSession(key, message, channel, capability);
      store.upsertSession(key, session);
      return session;
    };

    if (this.isReset(message)) {
      archive();
      return { session: begin(), isNew: true, isReset: true };
    }
    const earlier = sessionAt(store.archivedSessions, windowKey);
    if (earlier && hasConversation(earlier) && beginsWithAny(message.text, CONTINUE_PATTERNS)) {
      const session = { ...earlier, ...replyHandlesOf(message), capability, lastActiveAt: Date.now() };
      store.upsertSession(session.key, session);
      store.removeArchivedSession(windowKey);
      return { session, isNew: false, isRecovered: true };
    }
    if (live && hasConversation(live) && !isExpired(live, channel)) {
      store.upsertSession(key, { ...live, ...replyHandlesOf(message) });
      store.incrementSessionRound(key);
      const session = sessionAt(useIMChannelStore.getState().sessions, key) ?? live;
      return { session, isNew: false };
    }
    if (live) archive();
    const session = begin();
    const left = sessionAt(useIMChannelStore.getState().archivedSessions, windowKey);
    return { session, isNew: true, ...(left && hasConversation(left) && { hasRecoverableSession: true }) };
  }

  /**
   * The beginnings of a conversation's first question and last answer, to remind the sender what it was about. Empty if
   * the conversation is not loaded.
   */
  getSessionContext(conversationId: string): string {
    const conversation = useChatStore.getState().conversations[conversationId];
    if (!conversation) return "";
    const { messages } = conversation;
    const ends = [
      messages.find(({ role }) => role === "user"),
      messages.findLast(({ role }) => role === "assistant"),
    ];
    const pieces = ends.flatMap((message) => (message ? [beginningOf(textOf(message), SUMMARY_LENGTH)] : []));
    return pieces.filter(Boolean).join(" → ") || "(无上下文)";
  }

  /**
   * Archives chats that have rested longer than their channel allows. Forgets old archives and, beyond `MOST_CHATS`,
   * the chats that were used longest ago.
   */
  cleanup(): void {
    const { channels, sessions, archivedSessions } = useIMChannelStore.getState();
    const { rested = [], live = [] } = Object.groupBy(Object.entries(sessions), ([, session]) =>
      isExpired(session, channels[session.channelId]) ? "rested" : "live",
    );
    const kept = live.sort(([, a], [, b]) => b.lastActiveAt - a.lastActiveAt).slice(0, MOST_CHATS);
    const archives = [...Object.entries(archivedSessions), ...rested];
    const young = archives.filter(([, { lastActiveAt }]) => Date.now() - lastActiveAt <= ARCHIVE_LIFETIME_MS);
    const isAsBefore =
      kept.length === Object.keys(sessions).length && young.length === Object.keys(archivedSessions).length;
    if (isAsBefore) return;
    useIMChannelStore.setState({
      sessions: Object.fromEntries(kept),
      archivedSessions: Object.fromEntries(young),
    });
  }
}

export const sessionMapper = new SessionMapper();

/** The key contains the channel, because two bots of one platform may talk to the same person. */
function chatKeyOf({ platform, channelId, chatId }: NormalizedIMMessage): string {
  return [platform, ...(channelId ? [channelId] : []), chatId].join(":");
}

function windowKeyOf(message: NormalizedIMMessage): string {
  const sender = message.isDirect || !message.senderId ? "" : `:${message.senderId}`;
  return `${chatKeyOf(message)}${sender}:window`;
}

function sessionAt(sessions: Record<string, IMSession>, key: string): IMSession | undefined {
  return Object.hasOwn(sessions, key) ? sessions[key] : undefined;
}

function hasConversation({ conversationId }: IMSession): boolean {
  return useChatStore.getState().conversationIndex.has(conversationId);
}

function beginsWithAny(text: string, phrases: string[]): boolean {
  const said = text.toLowerCase().trim();
  return phrases.some((phrase) => said.startsWith(phrase));
}

function createSession(
  key: string,
  message: NormalizedIMMessage,
  channel: IMChannel,
  capability: string,
): IMSession {
  const { createConversation, renameConversation } = useChatStore.getState();
  const { platform, chatId, chatName, isDirect, senderId, senderName } = message;
  const conversationId = createConversation(channel.workspacePaths[0], {
    skipActivate: true,
    imChannelId: channel.id,
    imPlatform: platform,
    projectId: channel.projectId,
  });
  renameConversation(conversationId, conversationTitleOf(displayNameOf(message), chatName));
  return {
    key,
    channelId: channel.id,
    conversationId,
    lastActiveAt: Date.now(),
    messageCount: 1,
    userId: senderId,
    userName: senderName,
    firstWords: beginningOf(message.text, SUMMARY_LENGTH),
    capability,
    platform,
    chatId,
    chatName,
    isDirect,
    ...replyHandlesOf(message),
  };
}

/**
 * The writer's name. If the platform gives only an id, it is the title of his conversation, by which the user
 * recognises him.
 */
export function personOf({ userName, platform, conversationId }: IMSession): string {
  if (isReadableName(userName, platform)) return userName;
  return useChatStore.getState().conversationIndex.get(conversationId)?.title || userName;
}

export function conversationTitleOf(userName: string, chatName: string | undefined): string {
  return chatName ? `${userName} · ${chatName}` : userName;
}

function displayNameOf({ senderName, platform, text }: NormalizedIMMessage): string {
  return isReadableName(senderName, platform)
    ? senderName
    : beginningOf(text, LONGEST_NAME).trim() || senderName;
}

/** Whether a sender's name is a real name, and not just his id on the platform. Slack alone has ids like "U0123ABCD". */
function isReadableName(name: string, platform: string): boolean {
  const id = platform === "slack" ? /^[UW][A-Z0-9]{8,}$/ : /^(o[un]_[0-9a-f]{16,}|[0-9a-f-]{16,})$/i;
  return name !== "" && !id.test(name);
}

function replyHandlesOf({
  replyContext: { sessionWebhook, extra },
}: NormalizedIMMessage): Partial<IMSession> {
  const contextToken = typeof extra?.contextToken === "string" ? extra.contextToken.trim() : "";
  return {
    ...(sessionWebhook && { sessionWebhook, sessionWebhookUpdatedAt: Date.now() }),
    ...(contextToken && { contextToken, contextTokenUpdatedAt: Date.now() }),
  };
}

function beginningOf(text: string, length: number): string {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, "");
}
