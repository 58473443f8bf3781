export interface MailingAgent {
  conversationId: string;
  /** Whether its mails leave without a question to the user. */
  isAutomatic: boolean;
  /**
   * When the user gave the order. Undefined for a scheduled task, because he set it up before the mails that it finds
   * had arrived.
   */
  orderedAt?: number | undefined;
  /** Set if the agent says that the user wants a mail sent again: the time of the user's last message. */
  wantedAgainAt?: number | undefined;
}
