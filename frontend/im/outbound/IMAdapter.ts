/** A message on its way out, in no platform's form yet. */
export interface TavoMessage {
  /** Markdown for the platforms that draw it. */
  content: string;
  title?: string;
  color?: "success" | "warning" | "danger" | "info";
  footer?: string;
}

export interface IMAdapterConfig {
  platform: string;
  displayName: string;
  /** How much one request may hold; each adapter has its own measure. */
  maxLength: number;
  /** Whether a text that is too long is cut between lines, or just anywhere. */
  chunkMode: "newline" | "length";
  supportsMarkdown: boolean;
  supportsCard: boolean;
  /** The sender gets no "received" message before the answer. Nothing ever edits a message that was sent. */
  supportsMessageUpdate?: boolean;
  skipThinkingAck?: boolean;
}

/** Where a message goes through a platform's API. */
export interface DirectReplyContext {
  /** A chat, or with "open_id" a user. */
  chatId: string;
  receiveIdType: "chat_id" | "open_id";
  /** The message that is answered. */
  messageId?: string;
  threadTs?: string;
  contextToken?: string;
  agentId?: string;
  robotCode?: string;
}

/**
 * One platform's way out. Both ways of sending split what is too long for one request, send piece after piece, and
 * fail with a text that begins with the platform's name in brackets.
 */
export interface IMAdapter {
  readonly config: IMAdapterConfig;
  /** The platform's JSON for a message that fits into one request. */
  formatOutbound(message: TavoMessage): object;
  /** Fails when the platform refuses the channel's credentials. Absent where it can't be asked. */
  checkAccess?(token: string): Promise<void>;
  /** For messages that name their sender by an id alone. Nothing where the app may not read the user. */
  resolveUserName?(token: string, userId: string): Promise<string | undefined>;
  /** To an incoming webhook. */
  sendMessage(url: string, message: TavoMessage, headers?: Record<string, string>): Promise<void>;
  /** Through the platform's API, with a channel's access token. Absent where a platform has only webhooks. */
  replyToChat?(
    token: string,
    context: DirectReplyContext,
    message: TavoMessage,
  ): Promise<{ messageId?: string }>;
}
