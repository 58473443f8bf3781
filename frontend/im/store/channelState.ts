import type { ChannelStatus, IMChannel, IMSession, NewIMChannel } from "./IMChannel.ts";

export interface ChannelMaps {
  /** The channels by id, in the order in which the user has added them. */
  channels: Record<string, IMChannel>;
  /** The current session of each chat, by its key. */
  sessions: Record<string, IMSession>;
  /** For each chat that has begun anew, its previous conversation, to which the sender can go back. */
  archivedSessions: Record<string, IMSession>;
}

/** A method does nothing if the channel or session that it is given does not exist. */
export interface ChannelStore extends ChannelMaps {
  addChannel(channel: NewIMChannel): string;
  updateChannel(id: string, patch: Partial<IMChannel>): void;
  /** Also removes the channel's chats and its secret. */
  removeChannel(id: string): void;
  /** Sets the status and the text of the last error. Without `error`, that text is removed. */
  setChannelStatus(id: string, status: ChannelStatus, error?: string): void;
  upsertSession(key: string, session: IMSession): void;
  removeSession(key: string): void;
  /** Adds one to the number of messages in this chat, and marks it as used just now. */
  incrementSessionRound(key: string): void;
  archiveSession(windowKey: string, session: IMSession): void;
  removeArchivedSession(windowKey: string): void;
  getChannelsByPlatform(platform: string): IMChannel[];
  getActiveChannels(): IMChannel[];
  getSessionsByChannel(channelId: string): IMSession[];
}
