import type { Message, Usage } from "../models/types.ts";

/**
 * One line of a session file. Lines are only ever added. Their ids are unique across all files, so that whoever adds up
 * tokens over many files can count each entry once.
 */
export type SessionEntry = { id: string; timestamp: number } & SessionRecord;

export type SessionRecord =
  | { type: "session"; version: 1; cwd: string }
  /** The messages that follow belong to this turn. */
  | { type: "turn"; turn: string }
  | { type: "message"; message: Message }
  | CompactionRecord
  /**
   * The user has removed these turns from the conversation. With `keepsQuestions`, the messages that began them stay.
   */
  | { type: "removal"; turns: string[]; keepsQuestions?: true };

export interface CompactionRecord {
  type: "compaction";
  /** Stands for all messages up to `coveredUntil`, an entry's id. */
  summary: string;
  coveredUntil: string;
  /**
   * The id of the user message that the model is still working on, if the summary covers it. The model keeps getting
   * this message word for word.
   */
  prompt?: string;
  usage: Usage;
}
