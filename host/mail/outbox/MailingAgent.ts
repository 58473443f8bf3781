export interface MailingAgent {
  conversationId: string;
  /** Whether its mails leave without a question to the user. */
  isAutomatic: boolean;
  /**
   * When the user gave the order. If he knew by then that a mail was already answered, the agent may answer it again.
   * Undefined for a scheduled task, whose order is older than the mails that it finds.
   */
  orderedAt?: number | undefined;
  /**
   * Set if the agent says that the user wants a mail sent again: the time of the user's last message. The agent may be
   * wrong, so only a mail that left before that message is sent again.
   */
  wantedAgainAt?: number | undefined;
}
