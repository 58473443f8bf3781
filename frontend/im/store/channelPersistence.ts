import { createJSONStorage, type PersistOptions } from "zustand/middleware";
import { isRecord } from "../../../shared/isRecord.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { pageStorage } from "../../conversations/storage/pageStorage.ts";
import { needsActiveConnection } from "../plugins/pluginRegistry.ts";
import type { ChannelMaps, ChannelStore } from "./channelState.ts";
import type { IMChannel, IMSession } from "./IMChannel.ts";
import { CHANNEL_STORAGE_KEY } from "./storedChannels.ts";

export const ARCHIVE_LIFETIME_MS = 24 * 60 * 60_000;

/**
 * Secrets that an older version has saved together with the channels, in plain text. They stay there until the secret
 * store has them.
 */
const plainSecrets = new Map<string, string>();

export function listPlainSecrets(): [channelId: string, secret: string][] {
  return [...plainSecrets];
}

export function forgetPlainSecret(channelId: string): void {
  plainSecrets.delete(channelId);
}

export const channelPersistence: PersistOptions<ChannelStore, ChannelMaps> = {
  name: CHANNEL_STORAGE_KEY,
  version: 5,
  storage: createJSONStorage(() => pageStorage),
  migrate: (stored, version) => migrate(recordOf(stored), version),
  merge: (stored, initial) => ({ ...initial, ...normalize(recordOf(stored)) }),
  partialize: ({ channels, sessions, archivedSessions }) => ({
    channels: mapValues(channels, (channel) => {
      const { appSecret, ...kept } = channel;
      return plainSecrets.get(channel.id) === appSecret ? channel : (kept as IMChannel);
    }),
    sessions: mapValues(sessions, withoutReplyHandles),
    archivedSessions: mapValues(archivedSessions, withoutReplyHandles),
  }),
};

type Stored = { [Name in keyof ChannelMaps]?: unknown };

function migrate(stored: Stored, version: number): ChannelMaps {
  return {
    channels: mapValues(records<IMChannel>(stored.channels), (channel) => ({
      ...channel,
      ...(version < 3 && { authMode: defaultAuthMode(channel.platform) }),
      ...(version < 5 && ownerOf(channel)),
    })),
    sessions: records(stored.sessions),
    archivedSessions: version < 2 ? {} : records(stored.archivedSessions),
  };
}

function normalize(stored: Stored): ChannelMaps {
  const channels = mapValues(records<IMChannel>(stored.channels), (channel) => {
    if (channel.appSecret) plainSecrets.set(channel.id, channel.appSecret);
    const { platform, enabled = false } = channel;
    return {
      ...channel,
      appId: channel.appId ?? "",
      appSecret: channel.appSecret ?? "",
      authMode: channel.authMode ?? defaultAuthMode(platform),
      capability: channel.capability ?? "full",
      allowedUsers: channel.allowedUsers ?? [],
      defaultPushUserIds: channel.defaultPushUserIds ?? [],
      defaultPushChatIds: channel.defaultPushChatIds ?? [],
      workspacePaths: channel.workspacePaths ?? [],
      sessionTimeoutMinutes: channel.sessionTimeoutMinutes ?? 0,
      enabled,
      status: enabled && !needsActiveConnection(platform) ? "unheard" : "disconnected",
      lastError: undefined,
    } satisfies IMChannel;
  });
  const oldest = Date.now() - ARCHIVE_LIFETIME_MS;
  return {
    channels,
    sessions: mapValues(records<IMSession>(stored.sessions), (session) => ({
      ...session,
      isDirect: session.isDirect ?? session.key === `${session.platform}:${session.chatId}:window`,
    })),
    archivedSessions: Object.fromEntries(
      Object.entries(records<IMSession>(stored.archivedSessions)).filter(
        ([, { lastActiveAt }]) => lastActiveAt >= oldest,
      ),
    ),
  };
}

/**
 * Finds the user's own id in a channel that an older version has saved. For Feishu, whoever bound the bot became its
 * only recipient, so that is the user. For WeChat, it was whoever wrote first, perhaps a customer: he is removed from
 * the recipients, and the user is asked which of the writers he is.
 */
function ownerOf({
  platform,
  authMode,
  defaultPushUserIds = [],
  allowedUsers = [],
}: Partial<IMChannel>): Partial<IMChannel> {
  const [recipient, ...others] = defaultPushUserIds;
  if (!recipient || others.length > 0) return {};
  if (platform === "wechat") return { defaultPushUserIds: [] };
  return authMode === "qr" && allowedUsers.includes(recipient) ? { ownerId: recipient } : {};
}

function defaultAuthMode(platform: string): IMChannel["authMode"] {
  return platform === "wechat" ? "qr" : "app";
}

/** `sessionWebhook` and `contextToken` are not saved: like a password, they let anybody write into the chat. */
function withoutReplyHandles({
  sessionWebhook: _webhook,
  sessionWebhookUpdatedAt: _webhookTime,
  contextToken: _token,
  contextTokenUpdatedAt: _tokenTime,
  ...session
}: IMSession): IMSession {
  return session;
}

function records<Value>(stored: unknown): Record<string, Value> {
  return isRecord(stored)
    ? (Object.fromEntries(Object.entries(stored).filter(([, value]) => isRecord(value))) as Record<
        string,
        Value
      >)
    : {};
}

function mapValues<Value>(
  map: Record<string, Value>,
  change: (value: Value) => Value,
): Record<string, Value> {
  return Object.fromEntries(Object.entries(map).map(([key, value]) => [key, change(value)]));
}
