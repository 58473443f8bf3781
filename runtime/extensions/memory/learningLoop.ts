import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Message } from "../../models/types.ts";
import { SessionStore } from "../../sessions/SessionStore.ts";
import { wordsOf } from "../../sessions/wordsOf.ts";
import type { ExtensionApi, SessionView } from "../ExtensionApi.ts";
import type { OwedReviews } from "./OwedReviews.ts";
import { type Reviewer, review } from "./review.ts";
import type { MemorySettings } from "./settings.ts";

/** The user is waiting for the turn to go on. */
const COMPACTION_WAIT_MS = 30_000;

const CORRECTIONS = [
  /^(?:不对(?![外称])|(?:把.{1,20})?忘掉|当我没说|不是[，,。！!这那的]|错了|你?(?:又|都)?[搞弄说写算记理]解?错了|这(?:个|样)?(?:不对|是错的)|我(?:不是|已经)?说(?:过|了)|我说的是|(?:以后|下次)?(?:不要|别)再|(?:以后|下次)(?:不要|别)|纠正|更正)/,
  /^(?:(?:oh|ach|sorry|actually),? )?(?:no[,.!]|nein[,.!]|forget\b|vergiss\b|nope\b|wrong\b|incorrect\b|not (?:like )?that\b|that(?:['’]s| is) (?:wrong|incorrect|not)\b|you(?:['’]re| are) wrong\b|you got (?:it|that) wrong\b|i (?:already )?(?:said|told you)\b|i meant\b|(?:don['’]t|do not|never) do that\b|stop doing\b|correction:)/i,
];

/** Runs a task that nobody waits for, after those before it. Its signal tells that the program is ending. */
export type InBackground = (task: (signal: AbortSignal) => Promise<void>) => void;

/** What has happened in a conversation since its last review. */
interface Unreviewed {
  turns: number;
  toolCalls: number;
  corrections: number;
  /** When the last message came that a review has seen. */
  since: number;
}

const NOTHING: Unreviewed = { turns: 0, toolCalls: 0, corrections: 0, since: 0 };

/** The latest review of each conversation, by its session's file: a session may live for a single turn. */
const latestReviews = new Map<unknown, AbortController>();

const closedMark = (sessionFile: string) => join(dirname(sessionFile), "memory-closed");

/** What others have said stays in the conversation, so from now on it is never reviewed, whoever speaks next. */
export function closeToReviews({ file }: SessionView): void {
  if (!file) return;
  // The session makes its folder with its first message, which may be yet to come.
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(closedMark(file), "");
}

export function isClosedToReviews({ file }: Pick<SessionView, "file">): boolean {
  return file !== undefined && existsSync(closedMark(file));
}

interface LearningLoopOptions {
  settings: MemorySettings;
  workspacePath: string | undefined;
  /** For the conversations of a workspace. */
  reviewerFor(workspacePath: string | undefined): Reviewer;
  owed: OwedReviews;
  inBackground: InBackground;
  isForLater: boolean;
}

/** Decides when a conversation is reviewed. */
export function startLearningLoop(
  api: ExtensionApi,
  { settings, workspacePath, reviewerFor, owed, inBackground, isForLater }: LearningLoopOptions,
): void {
  const { session } = api;
  if (isClosedToReviews(session)) return;
  const tally = new Tally(session.file);
  const conversation = session.file ?? session;
  let turnStart = 0;

  const startReview = (
    of: unknown,
    {
      tally,
      workspacePath,
      read,
    }: { tally: Tally; workspacePath?: string; read(): Promise<readonly Message[]> },
  ) => {
    const own = new AbortController();
    latestReviews.get(of)?.abort();
    latestReviews.set(of, own);
    inBackground(async (quitting) => {
      const signal = AbortSignal.any([quitting, own.signal]);
      // The conversation may have been deleted.
      const messages = await read().catch(() => []);
      if (messages.length > 0) await review(reviewerFor(workspacePath), messages, signal);
      if (signal.aborted) return;
      latestReviews.delete(of);
      tally.write({ ...NOTHING, since: messages.at(-1)?.timestamp ?? 0 });
      if (typeof of === "string") owed.settle(of);
    });
  };
  const reviewLater = () => {
    // At once: the session is gone when the review's turn comes.
    const messages = unreviewed(session.messages, tally.read().since, settings.reviewRecentMessages);
    if (session.file) owed.add(session.file, workspacePath);
    startReview(conversation, { tally, workspacePath, read: async () => messages });
  };
  /** What the program's end has cut off: the user may never come back to that conversation. */
  const reviewOwed = () => {
    for (const [file, workspacePath] of owed.list()) {
      if (latestReviews.has(file)) continue;
      const tally = new Tally(file);
      const read = async () => {
        if (isClosedToReviews({ file })) return [];
        const messages = (await SessionStore.open(file)).history.messages.map(({ message }) => message);
        return unreviewed(messages, tally.read().since, settings.reviewRecentMessages);
      };
      startReview(file, { tally, workspacePath, read });
    }
  };

  api.on("turn_start", () => {
    turnStart = session.messages.length;
    // The user may take back what it is about to keep. It stays due, and this turn's end has all of it looked through.
    latestReviews.get(conversation)?.abort();
  });
  api.on("turn_end", () => {
    const { messages } = session;
    const turn = messages.slice(turnStart);
    const end = turn.findLast((message) => message.role === "assistant")?.stopReason;
    const before = tally.read();
    const now = {
      ...before,
      // An answer that was cut off goes on with another prompt, which is no turn of the user's.
      turns: before.turns + (end === "length" ? 0 : 1),
      toolCalls: before.toolCalls + turn.filter(({ role }) => role === "toolResult").length,
      corrections: before.corrections + (isForLater ? 1 : correctionsIn(messages, turnStart)),
    };
    const isDue =
      now.turns >= settings.nudgeInterval ||
      now.toolCalls >= settings.nudgeToolCalls ||
      (settings.correctionDetection && now.corrections > 0);
    tally.write(now);
    // A model that has just failed would fail again, and who has stopped a turn wants no more calls: it stays due.
    if (end !== "stop") return;
    if (isDue) reviewLater();
    reviewOwed();
  });
  if (settings.flushOnCompact) {
    api.on("before_compaction", async ({ messages, signal }) => {
      await review(
        reviewerFor(workspacePath),
        messages,
        AbortSignal.any([signal, AbortSignal.timeout(COMPACTION_WAIT_MS)]),
      );
    });
  }
  if (settings.flushOnShutdown) {
    api.on("session_shutdown", () => {
      if (tally.read().turns > 0) reviewLater();
    });
  }
}

/** Only an answer can be corrected. */
function correctionsIn(messages: readonly Message[], start: number): number {
  const firstAnswer = messages.findIndex(({ role }) => role === "assistant");
  const said = firstAnswer === -1 ? [] : messages.slice(Math.max(start, firstAnswer));
  return said.filter(
    (message) =>
      message.role === "user" && CORRECTIONS.some((form) => form.test(wordsOf(message).trimStart())),
  ).length;
}

/** All since the last review, and what a correction may be about. */
function unreviewed(messages: readonly Message[], since: number, recent: number): readonly Message[] {
  const first = messages.findIndex(({ timestamp }) => timestamp >= since);
  return messages.slice(Math.max(0, Math.min(first, messages.length - recent)));
}

/** In a file beside the session's, since a session may live for a single turn. To lose it only delays a review. */
class Tally {
  readonly #file: string | undefined;
  #inMemory = NOTHING;

  constructor(sessionFile: string | undefined) {
    this.#file = sessionFile && join(dirname(sessionFile), "memory-review.json");
  }

  read(): Unreviewed {
    if (!this.#file) return this.#inMemory;
    try {
      const { turns, toolCalls, corrections, since = 0 } = JSON.parse(readFileSync(this.#file, "utf8"));
      const tally = { turns, toolCalls, corrections, since };
      return Object.values(tally).every(Number.isInteger) ? tally : NOTHING;
    } catch {
      return NOTHING;
    }
  }

  /** Before it returns, so that the next turn finds it. The conversation may have been deleted meanwhile. */
  write(unreviewed: Unreviewed): void {
    this.#inMemory = unreviewed;
    if (this.#file && existsSync(dirname(this.#file))) writeFileSync(this.#file, JSON.stringify(unreviewed));
  }
}
