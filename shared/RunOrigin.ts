/**
 * Who began a run, and what he may be answering. Stored with its message; without one it was the user, in the program's own
 * window.
 */
export type RunOrigin = Beginner & { sentMeanwhile?: SentMeanwhile[] };

/** Sent to a chat by another conversation or a task since somebody there wrote last. */
export interface SentMeanwhile {
  text: string;
  at: number;
  /** The title of the conversation that it came from. */
  from?: string | undefined;
  isFromStranger?: boolean;
  /** The chat has had an answer of its own since. */
  isBeforeAnswer?: boolean;
}

type Beginner =
  | { kind: "user" }
  /** The user, in another program that shows the answer. */
  | { kind: "editor" }
  /** `mailsFound`: the user has let it write to people whom its text does not name. */
  | { kind: "task"; author: "user" | "stranger"; mailsFound: boolean }
  /** "known": the owner has let him use the channel, and knows who he is. In a group everybody reads the answer. */
  | { kind: "channel"; speaker: "owner" | "known" | "stranger"; name: string; isInGroup?: boolean }
  /** Whoever stands before a screen, so perhaps the user. */
  | { kind: "screen" }
  /** Whoever comes by a screen that is there for visitors. The user may be far away. */
  | { kind: "visitor" }
  /** Somebody else's words, which the user has had answered anew. */
  | { kind: "others" }
  /** An outreach that the user has started. Its text names companies that others have written about. */
  | { kind: "campaign" }
  /** Anybody who is to hear what was found for his question, and nothing else. */
  | { kind: "asker" };
