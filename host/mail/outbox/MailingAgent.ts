export interface MailingAgent {
  conversationId: string;
  /** The user is not asked before its mails leave. */
  isAutomatic: boolean;
  /** When the user has given the order. Absent for a task: it was made before there were the mails that it finds. */
  orderedAt?: number | undefined;
  /** When the user has last written something, if the agent says that he wants a mail again that has left before. */
  wantedAgainAt?: number | undefined;
}
