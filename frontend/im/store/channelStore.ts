import { create } from "zustand";
import { persist } from "zustand/middleware";
import { generateId } from "../../../shared/generateId.ts";
import { getSecret } from "../../settings/providers/secretStore.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import { needsActiveConnection } from "../plugins/pluginRegistry.ts";
import { ChannelSecretWriter, channelSecretName } from "./ChannelSecretWriter.ts";
import { channelPersistence, forgetPlainSecret, listPlainSecrets } from "./channelPersistence.ts";
import type { ChannelStore } from "./channelState.ts";
import type { IMChannel, IMSession } from "./IMChannel.ts";

const log = createLogger("IMChannel");

/**
 * All chat channels and their chats; the host stores none of them. Each change calls every subscriber and saves
 * everything anew, so a subscriber that changes the store must first check whether anything is different.
 */
export const useIMChannelStore = create<ChannelStore>()(
  persist((set, get) => {
    return {
      channels: {},
      sessions: {},
      archivedSessions: {},

      addChannel(channel) {
        const id = generateId();
        const now = Date.now();
        const added: IMChannel = {
          authMode: "app",
          capability: "full",
          allowedUsers: [],
          defaultPushUserIds: [],
          defaultPushChatIds: [],
          workspacePaths: [],
          sessionTimeoutMinutes: 0,
          ...channel,
          id,
          responseMode: "all_messages",
          maxRoundsPerSession: 50,
          enabled: true,
          status: needsActiveConnection(channel.platform) ? "disconnected" : "unheard",
          createdAt: now,
          updatedAt: now,
        };
        set(({ channels }) => ({ channels: { ...channels, [id]: added } }));
        void secretWriter.write(id, added.appSecret);
        return id;
      },

      updateChannel(id, patch) {
        const channel = own(get().channels, id);
        if (!channel || ("enabled" in patch && typeof patch.enabled !== "boolean")) return;
        const followsSwitch = "enabled" in patch && !needsActiveConnection(channel.platform);
        const status = patch.enabled ? "unheard" : "disconnected";
        changeChannel(id, { ...patch, ...(followsSwitch && { status }), updatedAt: Date.now() });
        if (patch.appSecret !== undefined) void secretWriter.write(id, patch.appSecret);
      },

      removeChannel(id) {
        if (!own(get().channels, id)) return;
        const isOthers = ({ channelId }: IMSession) => channelId !== id;
        set(({ channels, sessions, archivedSessions }) => ({
          channels: without(channels, id),
          sessions: filterValues(sessions, isOthers),
          archivedSessions: filterValues(archivedSessions, isOthers),
        }));
        void secretWriter.write(id, "");
      },

      setChannelStatus(id, status, error) {
        const channel = own(get().channels, id);
        if (!channel || (channel.status === status && channel.lastError === error)) return;
        changeChannel(id, { status, lastError: error });
      },

      upsertSession: (key, session) =>
        set(({ sessions }) => ({ sessions: { ...sessions, [key]: { ...session, key } } })),

      removeSession: (key) => set(({ sessions }) => ({ sessions: without(sessions, key) })),

      incrementSessionRound(key) {
        const session = own(get().sessions, key);
        if (!session) return;
        const messageCount = session.messageCount + 1;
        get().upsertSession(key, { ...session, messageCount, lastActiveAt: Date.now() });
      },

      archiveSession: (windowKey, session) =>
        set(({ archivedSessions }) => ({ archivedSessions: { ...archivedSessions, [windowKey]: session } })),

      removeArchivedSession: (windowKey) =>
        set(({ archivedSessions }) => ({ archivedSessions: without(archivedSessions, windowKey) })),

      getChannelsByPlatform: (platform) =>
        Object.values(get().channels).filter((channel) => channel.platform === platform),

      getActiveChannels: () => Object.values(get().channels).filter(({ enabled }) => enabled),

      getSessionsByChannel: (channelId) =>
        Object.values(get().sessions).filter((session) => session.channelId === channelId),
    };
  }, channelPersistence),
);

const secretWriter = new ChannelSecretWriter((channelId, secret) => {
  forgetPlainSecret(channelId);
  changeChannel(channelId, { hasAppSecret: secret !== "" });
});
onFlush(() => secretWriter.flush());

/**
 * Loads the channels' secrets from the secret store into memory, one after another. Never fails: a channel may stay
 * without its secret.
 */
export async function hydrateChannelSecrets(): Promise<void> {
  for (const [channelId, secret] of listPlainSecrets()) await secretWriter.write(channelId, secret);
  for (const { id, hasAppSecret, appSecret } of Object.values(useIMChannelStore.getState().channels)) {
    if (!hasAppSecret || appSecret) continue;
    const secret = await getSecret(channelSecretName(id)).catch((error) => {
      log.warn(`The secret of channel ${id} could not be read`, error);
    });
    // While the secret store was being read, the user may have typed a new secret, which must not be overwritten.
    const isStillMissing = channelWithId(id)?.appSecret === "" && !secretWriter.isWriting(id);
    if (secret && isStillMissing) changeChannel(id, { appSecret: secret });
  }
}

export function channelWithId(id: string): IMChannel | undefined {
  return own(useIMChannelStore.getState().channels, id);
}

/**
 * Whether nobody has written in this chat for longer than its channel allows, so that the next message begins a new
 * conversation.
 */
export function isExpired({ lastActiveAt }: IMSession, channel: IMChannel | undefined): boolean {
  const minutes = channel?.sessionTimeoutMinutes ?? 0;
  return minutes > 0 && Date.now() - lastActiveAt > minutes * 60_000;
}

function changeChannel(id: string, patch: Partial<IMChannel>): void {
  useIMChannelStore.setState(({ channels }) => {
    const channel = own(channels, id);
    return channel ? { channels: { ...channels, [id]: { ...channel, ...patch, id } } } : {};
  });
}

/** Reads only the map's own entries. A key comes from outside and may be "constructor", which every object inherits. */
function own<Value>(map: Record<string, Value>, key: string): Value | undefined {
  return Object.hasOwn(map, key) ? map[key] : undefined;
}

function without<Value>(map: Record<string, Value>, key: string): Record<string, Value> {
  if (!Object.hasOwn(map, key)) return map;
  const { [key]: _, ...others } = map;
  return others;
}

function filterValues<Value>(
  map: Record<string, Value>,
  keep: (value: Value) => boolean,
): Record<string, Value> {
  return Object.fromEntries(Object.entries(map).filter(([, value]) => keep(value)));
}
