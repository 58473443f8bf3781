/** A message that a platform has taken, with its text as the chat shows it. */
export interface SentMessage {
  /** The chat, user or message that it was sent to. */
  to: string;
  text: string;
  title?: string;
  footer?: string;
}

/** What somebody writes to the bot. */
export interface WrittenMessage {
  from: string;
  text: string;
  /** Without it they are alone with the bot. */
  group?: string;
  /** Somebody else's message, which they forward. */
  forwarded?: string;
}
