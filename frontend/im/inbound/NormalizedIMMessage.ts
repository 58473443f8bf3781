/** A chat message in a form that is the same for all platforms. */
export interface NormalizedIMMessage {
  senderId: string;
  /** The sender's id, if the platform gives no name. */
  senderName: string;
  text: string;
  /** The message has a part that can't be read here, such as a picture or a file. */
  isUnreadable?: true;
  isMention: boolean;
  isDirect: boolean;
  chatId: string;
  chatName?: string;
  platform: string;
  /**
   * Set if the message came over a channel's own connection. Otherwise it belongs to the first channel of its platform
   * that is switched on.
   */
  channelId?: string;
  replyContext: IMReplyContext;
  raw: unknown;
}

/** What is needed to send an answer to the chat of a message. */
export interface IMReplyContext {
  platform: string;
  chatId?: string;
  messageId?: string;
  threadId?: string;
  /** An address that takes answers for this chat, without credentials. */
  sessionWebhook?: string;
  extra?: Record<string, unknown>;
}
