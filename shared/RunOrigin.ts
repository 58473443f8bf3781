/**
 * Who began a run, and which messages sent by the program he may be answering. It is stored with the run's message. A
 * message without it comes from the user in the program's own window.
 */
export type RunOrigin = Beginner & { sentMeanwhile?: SentMeanwhile[] };

/**
 * A text that another conversation or a scheduled task has sent to a chat in a channel. Whoever writes there next may
 * be answering it.
 */
export interface SentMeanwhile {
  text: string;
  at: number;
  /** The title of the conversation that sent the text. */
  from?: string | undefined;
  isFromStranger?: boolean;
  /** After this text was sent, the agent has answered a message in the same chat. */
  isBeforeAnswer?: boolean;
}

type Beginner =
  | { kind: "user" }
  /** The user, in an editor or another program that talks to the agent and shows the answer itself. */
  | { kind: "editor" }
  /** A scheduled task. `mailsFound`: the user lets it send mail to people whom its text does not name. */
  | { kind: "task"; author: "user" | "stranger"; mailsFound: boolean }
  /**
   * Somebody who writes in a chat channel. "known": the user has let him into the channel. In a group everybody reads
   * the answer.
   */
  | { kind: "channel"; speaker: "owner" | "known" | "stranger"; name: string; isInGroup?: boolean }
  /** Whoever speaks to the digital human on one of the user's own screens, so perhaps the user. */
  | { kind: "screen" }
  /** Any visitor who speaks to the digital human on a public screen. The user may be far away. */
  | { kind: "visitor" }
  /**
   * Somebody other than the user has written the message. Set when the user has it answered again, and for messages of
   * older versions, which did not store who wrote them.
   */
  | { kind: "others" }
  /**
   * An outreach that the user has started. Its message describes companies in the words of others, so it does not count
   * as the user's own.
   */
  | { kind: "campaign" }
  /** Anybody who asks the knowledge-base screen. He may hear what was found for his question, and nothing else. */
  | { kind: "asker" };
