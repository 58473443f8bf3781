import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Message } from "../../models/types.ts";
import { wordsOf } from "../../sessions/wordsOf.ts";
import type { ExtensionApi, SessionView } from "../ExtensionApi.ts";
import { type Reviewer, review } from "./review.ts";

/** How long a turn waits for the review before its context is shortened. */
const COMPACTION_WAIT_MS = 30_000;

const CORRECTIONS = [
  /^(?:不对(?![外称])|不是[，,。！!这那的]|错了|你?(?:又|都)?[搞弄说写算记理]解?错了|这(?:个|样)?(?:不对|是错的)|我(?:不是|已经)?说(?:过|了)|我说的是|(?:以后|下次)?(?:不要|别)再|(?:以后|下次)(?:不要|别)|纠正|更正)/,
  /^(?:no[,.!]|nope\b|wrong\b|incorrect\b|not (?:like )?that\b|that(?:['’]s| is) (?:wrong|incorrect|not)\b|you(?:['’]re| are) wrong\b|you got (?:it|that) wrong\b|i (?:already )?(?:said|told you)\b|i meant\b|(?:don['’]t|do not|never) do that\b|stop doing\b|correction:)/i,
];

/** Runs a task that nobody waits for, after those before it. Its signal tells that the program is ending. */
export type InBackground = (task: (signal: AbortSignal) => Promise<void>) => void;

/** What has happened in a conversation since its last review. */
interface Unreviewed {
  turns: number;
  toolCalls: number;
  corrections: number;
}

const NOTHING: Unreviewed = { turns: 0, toolCalls: 0, corrections: 0 };

const closedMark = (sessionFile: string) => join(dirname(sessionFile), "memory-closed");

/** What others have said stays in the conversation, so from now on it is never reviewed, whoever speaks next. */
export function closeToReviews({ file }: SessionView): void {
  if (!file) return;
  // The session makes its folder with its first message, which may be yet to come.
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
    // Taken now: the session may have ended when it is this review's turn.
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
      // An answer that was cut off goes on with another prompt, which is no turn of the user's.
      turns: before.turns + (end === "length" ? 0 : 1),
      toolCalls: before.toolCalls + turn.filter(({ role }) => role === "toolResult").length,
      corrections: before.corrections + correctionsIn(messages, turnStart),
    };
    const isDue =
      now.turns >= settings.nudgeInterval ||
      now.toolCalls >= settings.nudgeToolCalls ||
      (settings.correctionDetection && now.corrections > 0);
    // A model that has just failed would fail again, and who has stopped a turn wants no more calls: it stays due.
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

/** Counts from the first answer on: before it there is nothing to correct. */
function correctionsIn(messages: readonly Message[], start: number): number {
  const firstAnswer = messages.findIndex(({ role }) => role === "assistant");
  const said = firstAnswer === -1 ? [] : messages.slice(Math.max(start, firstAnswer));
  return said.filter(
    (message) =>
      message.role === "user" && CORRECTIONS.some((form) => form.test(wordsOf(message).trimStart())),
  ).length;
}

/** The newest messages, and the user's last one even when many calls have followed it. */
function latest(messages: readonly Message[], count: number): readonly Message[] {
  const recent = messages.slice(-count);
  const question = messages.findLast(({ role }) => role === "user");
  return question && !recent.includes(question) ? [question, ...recent] : recent;
}

/** In a file beside the session's, since a session may live for a single turn. To lose it only delays a review. */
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

  /** Synchronous: the next turn reads it, and a conversation that is deleted meanwhile must not get a file back. */
  write(unreviewed: Unreviewed): void {
    this.#inMemory = unreviewed;
    if (this.#file) writeFileSync(this.#file, JSON.stringify(unreviewed));
  }
}
