import type { ChannelStatus, IMChannel, IMSession, NewIMChannel } from "./IMChannel.ts";

export interface ChannelMaps {
  /** In the order in which they were added. */
  channels: Record<string, IMChannel>;
  /** Chats that are going on, by session key. */
  sessions: Record<string, IMSession>;
  /** What each chat window was last about before it began anew. */
  archivedSessions: Record<string, IMSession>;
}

/** What names a channel or session that is not there does nothing. */
export interface ChannelStore extends ChannelMaps {
  addChannel(channel: NewIMChannel): string;
  updateChannel(id: string, patch: Partial<IMChannel>): void;
  /** Its chats and its secret go too. */
  removeChannel(id: string): void;
  /** Without an error text the last one is cleared. */
  setChannelStatus(id: string, status: ChannelStatus, error?: string): void;
  upsertSession(key: string, session: IMSession): void;
  removeSession(key: string): void;
  /** Counts a message of the chat. */
  incrementSessionRound(key: string): void;
  archiveSession(windowKey: string, session: IMSession): void;
  removeArchivedSession(windowKey: string): void;
  getChannelsByPlatform(platform: string): IMChannel[];
  getActiveChannels(): IMChannel[];
  getSessionsByChannel(channelId: string): IMSession[];
}
