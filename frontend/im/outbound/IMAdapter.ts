/** A message to be sent, not yet in the format of any platform. */
export interface TavoMessage {
  /** In Markdown. Adapters convert it for platforms that can't show it. */
  content: string;
  title?: string;
  color?: "success" | "warning" | "danger" | "info";
  footer?: string;
}

export interface IMAdapterConfig {
  platform: string;
  displayName: string;
  /** How much one request may hold. Each adapter decides what is counted, such as characters or bytes. */
  maxLength: number;
  /** Whether a text that is too long is cut between lines, or just anywhere. */
  chunkMode: "newline" | "length";
  supportsMarkdown: boolean;
  supportsCard: boolean;
  /** If set, the sender gets no "received" message before the answer. Despite the name, no message is ever edited. */
  supportsMessageUpdate?: boolean;
  skipThinkingAck?: boolean;
}

/** Where a message is sent through a platform's API. */
export interface DirectReplyContext {
  /** The id of a chat or, if `receiveIdType` is "open_id", of a user. */
  chatId: string;
  receiveIdType: "chat_id" | "open_id";
  /** The id of the message that this one answers. */
  messageId?: string;
  threadTs?: string;
  contextToken?: string;
  agentId?: string;
  robotCode?: string;
}

/**
 * Sends messages to one platform. Both `sendMessage` and `replyToChat` split a message that is too long for one
 * request, and send the pieces in order. If the platform refuses one, they fail with a text that begins with its name
 * in brackets. If it has not confirmed one in time, they fail with an `UnconfirmedError`.
 */
export interface IMAdapter {
  readonly config: IMAdapterConfig;
  /** The platform's JSON for a message that fits into one request. */
  formatOutbound(message: TavoMessage): object;
  /** Fails if the platform refuses the channel's credentials. Missing where the platform can't be asked. */
  checkAccess?(token: string): Promise<void>;
  /** Finds a user's name, for messages that have only his id. Undefined if the app has no right to read it. */
  resolveUserName?(token: string, userId: string): Promise<string | undefined>;
  /** Sends a message to the address of an incoming webhook. */
  sendMessage(url: string, message: TavoMessage, headers?: Record<string, string>): Promise<void>;
  /**
   * Sends a message through the platform's API, with a channel's access token. Missing for platforms that have only
   * webhooks.
   */
  replyToChat?(
    token: string,
    context: DirectReplyContext,
    message: TavoMessage,
  ): Promise<{ messageId?: string }>;
}
