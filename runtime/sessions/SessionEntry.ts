import type { Message, Usage } from "../models/types.ts";

/**
 * One line of a session file. Ids are unique everywhere: whoever counts tokens over many files counts each entry
 * once. Entries are only ever added.
 */
export type SessionEntry = { id: string; timestamp: number } & SessionRecord;

export type SessionRecord =
  | { type: "session"; version: 1; cwd: string }
  /** The messages that follow belong to this turn. */
  | { type: "turn"; turn: string }
  | { type: "message"; message: Message }
  | CompactionRecord
  /** These turns never were: the user took them out of the conversation, or all of them but their questions. */
  | { type: "removal"; turns: string[]; keepsQuestions?: true };

export interface CompactionRecord {
  type: "compaction";
  /** Stands for all messages up to `coveredUntil`, an entry's id. */
  summary: string;
  coveredUntil: string;
  /** The user message, among the covered ones, that the model is still at work on: it gets it word for word. */
  prompt?: string;
  usage: Usage;
}
