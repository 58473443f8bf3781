import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Message } from "../../models/types.ts";
import { wordsOf } from "../../sessions/wordsOf.ts";
import type { ExtensionApi, SessionView } from "../ExtensionApi.ts";
import { type Reviewer, review } from "./review.ts";

/** Before old messages are replaced by a summary, the turn waits this long for their review. */
const COMPACTION_WAIT_MS = 30_000;

const CORRECTIONS = [
  /^(?:不对(?![外称])|不是[，,。！!这那的]|错了|你?(?:又|都)?[搞弄说写算记理]解?错了|这(?:个|样)?(?:不对|是错的)|我(?:不是|已经)?说(?:过|了)|我说的是|(?:以后|下次)?(?:不要|别)再|(?:以后|下次)(?:不要|别)|纠正|更正)/,
  /^(?:no[,.!]|nope\b|wrong\b|incorrect\b|not (?:like )?that\b|that(?:['’]s| is) (?:wrong|incorrect|not)\b|you(?:['’]re| are) wrong\b|you got (?:it|that) wrong\b|i (?:already )?(?:said|told you)\b|i meant\b|(?:don['’]t|do not|never) do that\b|stop doing\b|correction:)/i,
];

/** Runs a task after the earlier ones, without anybody waiting for it. Its signal aborts when the program quits. */
export type InBackground = (task: (signal: AbortSignal) => Promise<void>) => void;

/** What has happened in a conversation since its last review. */
interface Unreviewed {
  turns: number;
  toolCalls: number;
  corrections: number;
}

const NOTHING: Unreviewed = { turns: 0, toolCalls: 0, corrections: 0 };

const closedMark = (sessionFile: string) => join(dirname(sessionFile), "memory-closed");

/**
 * Excludes the conversation from reviews for good, because others than the user have written in it. Their text stays
 * there, even if only the user goes on.
 */
export function closeToReviews({ file }: SessionView): void {
  if (!file) return;
  // The session creates its folder only with its first message, which may not be written yet.
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(closedMark(file), "");
}

export function isClosedToReviews({ file }: SessionView): boolean {
  return file !== undefined && existsSync(closedMark(file));
}

/** Decides when a conversation is reviewed. */
export function startLearningLoop(api: ExtensionApi, reviewer: Reviewer, inBackground: InBackground): void {
  const { session } = api;
  if (isClosedToReviews(session)) return;
  const { settings } = reviewer;
  const tally = new Tally(session.file && join(dirname(session.file), "memory-review.json"));
  let turnStart = 0;

  const reviewLater = () => {
    // Read the messages now: when the queue gets to this review, the session may have ended.
    const messages = latest(session.messages, settings.reviewRecentMessages);
    tally.write(NOTHING);
    inBackground((signal) => review(reviewer, messages, signal));
  };

  api.on("turn_start", () => {
    turnStart = session.messages.length;
  });
  api.on("turn_end", () => {
    const { messages } = session;
    const turn = messages.slice(turnStart);
    const end = turn.findLast((message) => message.role === "assistant")?.stopReason;
    const before = tally.read();
    const now = {
      // After an answer that was cut off, the program itself prompts the model to go on. Both are one turn.
      turns: before.turns + (end === "length" ? 0 : 1),
      toolCalls: before.toolCalls + turn.filter(({ role }) => role === "toolResult").length,
      corrections: before.corrections + correctionsIn(messages, turnStart),
    };
    const isDue =
      now.turns >= settings.nudgeInterval ||
      now.toolCalls >= settings.nudgeToolCalls ||
      (settings.correctionDetection && now.corrections > 0);
    // Review only after a normal end. A model that has just failed would fail again, and a user who has stopped a turn
    // wants no further calls. The review then waits for the next turn.
    if (isDue && end === "stop") reviewLater();
    else tally.write(now);
  });
  if (settings.flushOnCompact) {
    api.on("before_compaction", ({ messages, signal }) =>
      review(reviewer, messages, AbortSignal.any([signal, AbortSignal.timeout(COMPACTION_WAIT_MS)])),
    );
  }
  if (settings.flushOnShutdown) {
    api.on("session_shutdown", () => {
      if (tally.read().turns > 0) reviewLater();
    });
  }
}

/** Counts the user's messages that correct the assistant. Before the first answer there is nothing to correct. */
function correctionsIn(messages: readonly Message[], start: number): number {
  const firstAnswer = messages.findIndex(({ role }) => role === "assistant");
  const said = firstAnswer === -1 ? [] : messages.slice(Math.max(start, firstAnswer));
  return said.filter((message) => message.role === "user" && isCorrection(wordsOf(message))).length;
}

/** Whether the user's message begins by telling the assistant that something is wrong. */
export function isCorrection(text: string): boolean {
  return CORRECTIONS.some((form) => form.test(text.trimStart()));
}

/** The newest messages, and always the user's last one, even if many tool calls have followed it. */
function latest(messages: readonly Message[], count: number): readonly Message[] {
  const recent = messages.slice(-count);
  const question = messages.findLast(({ role }) => role === "user");
  return question && !recent.includes(question) ? [question, ...recent] : recent;
}

/**
 * Counts what has happened since the last review. It is kept in a file beside the session's, because a session may live
 * for a single turn. If the file is lost, the next review only comes later.
 */
class Tally {
  readonly #file: string | undefined;
  #inMemory = NOTHING;

  constructor(file: string | undefined) {
    this.#file = file;
  }

  read(): Unreviewed {
    if (!this.#file) return this.#inMemory;
    try {
      const { turns, toolCalls, corrections } = JSON.parse(readFileSync(this.#file, "utf8"));
      return [turns, toolCalls, corrections].every(Number.isInteger)
        ? { turns, toolCalls, corrections }
        : NOTHING;
    } catch {
      return NOTHING;
    }
  }

  /**
   * Synchronous, because the next turn reads the file. A late write could also bring back the file of a deleted
   * conversation.
   */
  write(unreviewed: Unreviewed): void {
    this.#inMemory = unreviewed;
    if (this.#file) writeFileSync(this.#file, JSON.stringify(unreviewed));
  }
}
