import { createStore } from "zustand/vanilla";
import type { ChatAssistantMessage, ChatConversation } from "../../../shared/conversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { format, getLocale, type Locale, languageOf } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { wordsOf } from "../answers/resultPage.ts";
import { type Clock, every, pageClock } from "./Clock.ts";
import { LineQueue, type Speaker } from "./LineQueue.ts";
import {
  collectFinalText,
  collectMidText,
  getActiveToolNames,
  getExpertNamesFromToolCalls,
  lastAnswerOf,
} from "./runLog.ts";
import { extractNextStepOptions, type NextStepOption } from "./summaries/nextSteps.ts";
import {
  detectNextStepOptionsByLLM,
  summarizeCompleted,
  summarizeFinal,
  summarizeHeartbeat,
  summarizeIntent,
  summarizeNextSteps,
  summarizeProgress,
} from "./summaries/summaries.ts";
import { TurnTaker } from "./TurnTaker.ts";

const FIRST_SUMMARY_MS = 200;
const SUMMARIZE_INTERVAL_MS = 8000;
const HEARTBEAT_CHECK_MS = 2000;
const HEARTBEAT_IDLE_MS = 15_000;
/** Less than for the heartbeat, which would always come first. */
const WAITING_HINT_IDLE_MS = 8000;
const CONFIRMATION_LIMIT_MS = 4000;
const SLOW_ANSWER_MS = 8000;
const SHORTEST_LOG = 30;

const log = createLogger("broadcast");

/** The whole page takes turns, so that the next visitor hears another one. */
const acknowledgements = new TurnTaker();
const confirmations = new TurnTaker();

type BroadcastLineKind =
  | "confirm"
  | "progress"
  | "heartbeat"
  | "waiting"
  | "expert"
  | "final"
  | "next-step"
  | "completed"
  | "failed";

export interface BroadcastOptions {
  speaker: Speaker;
  /** Only the runs of this conversation are told. It may be another one, or none, at any time. */
  conversation: () => ChatConversation | undefined;
  /** In the place of the first product's. */
  texts?: (language: Locale) => Partial<BroadcastTexts>;
  /**
   * With it, what the answer offers to do next is looked for, and offered in the place of the closing notice. Called
   * with an empty list when that is over: another task begins, or the user interrupts.
   */
  onNextSteps?: (options: NextStepOption[]) => void;
  /** In the place of `summarizeIntent`. */
  writeConfirmation?: (request: string) => Promise<string>;
  /**
   * What of an answer is spoken, word for word, in the place of summaries. Such a run has no progress to tell: one
   * line says that it takes a while.
   */
  spokenParts?: (answer: string) => string[];
  /** In the place of `summarizeProgress`: the line for what is new, or an empty text. */
  writeProgress?: typeof summarizeProgress;
  /** At the end of a run what still waits is dropped, and only the closing lines are heard. */
  dropsWaitingAtEnd?: boolean;
  /** What was said, for whoever writes the next line, is all of it and not only confirmations and progress. */
  remembersEveryLine?: boolean;
  clock?: Clock;
}

export interface BroadcastTexts {
  heartbeatIdle: string;
  /** Said in a run that has had nothing new for a while; without it nothing is. */
  waitingHint?: string;
  taskCompleted: string;
  taskFailed: string;
  expertDelegating: string;
  expertCoordinated: string;
  interruptFeedbacks: readonly string[];
  fallbackConfirms: readonly string[];
}

/** What the figure knows of one task. Late lines of an earlier one find that it is no longer the current one. */
class Task {
  isRunning = false;
  hasRun = false;
  /** Resolves when it runs: one that is refused must not be promised first. */
  readonly begun = Promise.withResolvers<void>();
  /** The confirmation is still being written; nothing may be said before it. */
  isConfirming = false;
  confirmation = "";
  history: string[] = [];
  summarizedLog = "";
  isSummarizing = false;
  /** The user knows that there is nothing new; what follows are heartbeats. */
  hasHinted = false;
  isBeating = false;
  /** Its last lines are being written. */
  isClosing = false;
  experts: string[] = [];
}

/** Tells what a screen's agent is doing: it confirms, reports, sums up, and falls silent when it is told to. */
export class TaskBroadcast {
  /** What is being said, and how many lines there are with it. */
  readonly store = createStore<{ line: string | undefined; count: number }>(() => ({
    line: undefined,
    count: 0,
  }));
  readonly #options: BroadcastOptions;
  readonly #clock: Clock;
  readonly #queue: LineQueue;
  readonly #stopFollowing: () => void;
  #seen: ChatConversation | undefined;
  #task = new Task();
  /** The figure speaks the language in which it was asked last. */
  #language = getLocale();
  #stopTimers = () => {};

  constructor(options: BroadcastOptions) {
    const { speaker, clock = pageClock } = options;
    this.#options = options;
    this.#clock = clock;
    this.#queue = new LineQueue({
      speaker,
      clock,
      onChange: () => this.store.setState({ line: this.#queue.line, count: this.#queue.count }),
    });
    this.#stopFollowing = useChatStore.subscribe(() => this.#follow());
    this.#follow();
  }

  /** Whether there is something to say, or will be in a moment. */
  get isBroadcasting(): boolean {
    return this.#queue.count > 0 || this.#task.isClosing;
  }

  /** Call it before a task starts: nothing of earlier ones is said any more, and the request is confirmed. */
  begin(request: string): void {
    this.#startTask();
    this.#language = languageOf(request) ?? getLocale();
    this.#queue.dropWaiting();
    this.#queue.release();
    void this.#confirm(this.#task, request);
  }

  /** The task could not even begin, and the screen says why. */
  reportRefusal(): void {
    this.#startTask();
    this.#queue.dropWaiting();
    void this.#say(this.#texts.taskFailed, "failed");
  }

  /** Says a text ahead of all others; resolves when it has been said. */
  speakNow(text: string): Promise<boolean> {
    return this.#queue.sayNow(text);
  }

  /** Silence, an acknowledgement, and nothing more until the next task begins. */
  interrupt(): void {
    this.#startTask();
    this.#queue.hold();
    void this.#queue.sayNow(acknowledgements.take(this.#texts.interruptFeedbacks));
  }

  dispose(): void {
    this.#stopFollowing();
    this.#startTask();
    this.#queue.dispose();
  }

  get #texts(): BroadcastTexts {
    return { ...marlunTexts[this.#language].broadcast, ...this.#options.texts?.(this.#language) };
  }

  #startTask(): void {
    this.#stopTimers();
    this.#task = new Task();
    this.#options.onNextSteps?.([]);
  }

  /** Like `say` of the queue. */
  #say(text: string, kind: BroadcastLineKind): Promise<boolean> {
    if (!text) return Promise.resolve(false);
    if (this.#options.remembersEveryLine || kind === "confirm" || kind === "progress")
      this.#task.history.push(text);
    const isSaid = this.#queue.say(text);
    // The user waits for the answer, not for the rest of "I will look that up for you".
    if (kind === "final") this.#queue.breakOff(this.#task.confirmation);
    return isSaid;
  }

  async #confirm(task: Task, request: string): Promise<void> {
    const tooLate = new Promise<string>((resolve) =>
      this.#clock.after(CONFIRMATION_LIMIT_MS, () => resolve("")),
    );
    task.isConfirming = true;
    const { writeConfirmation = summarizeIntent, spokenParts } = this.#options;
    const [text] = await Promise.all([
      Promise.race([writeConfirmation(request), tooLate]),
      task.begun.promise,
    ]);
    // Behind the result it would be odd.
    task.isConfirming = false;
    if (task !== this.#task || (task.hasRun && !task.isRunning)) return;
    task.confirmation = text || confirmations.take(this.#texts.fallbackConfirms);
    const isConfirmed = this.#say(task.confirmation, "confirm");
    if (spokenParts) void isConfirmed.then(() => this.#hintAtSlowAnswer(task));
    else if (task.isRunning) void this.#summarize();
  }

  #hintAtSlowAnswer(task: Task): void {
    this.#clock.after(SLOW_ANSWER_MS, () => {
      const { waitingHint = "" } = this.#texts;
      if (task === this.#task && task.isRunning) void this.#say(waitingHint, "waiting");
    });
  }

  /** With every change of the chat store, many times a second while an answer streams. */
  #follow(): void {
    const conversation = this.#options.conversation();
    if (!conversation || conversation === this.#seen) return;
    this.#seen = conversation;
    const isRunning = conversation.status === "running";
    if (isRunning && !this.#task.isRunning) this.#startRun();
    else if (!isRunning && this.#task.isRunning) this.#endRun(conversation);
    const answer = isRunning && lastAnswerOf(conversation);
    if (answer) this.#announceExperts(answer);
  }

  #startRun(): void {
    if (this.#task.hasRun) this.#startTask();
    this.#task.hasRun = true;
    this.#task.begun.resolve();
    this.#task.isRunning = true;
    if (this.#options.spokenParts) return;
    const stops = [
      this.#clock.after(FIRST_SUMMARY_MS, () => void this.#summarize()),
      every(this.#clock, SUMMARIZE_INTERVAL_MS, () => void this.#summarize()),
      every(this.#clock, HEARTBEAT_CHECK_MS, () => void this.#beat()),
    ];
    this.#stopTimers = () => {
      for (const stop of stops) stop();
    };
  }

  #endRun(conversation: ChatConversation): void {
    this.#stopTimers();
    this.#task.isRunning = false;
    const answer = lastAnswerOf(conversation);
    const { reason, explanation } = answer?.termination ?? {};
    if (reason === "user_stop") {
      this.#queue.dropWaiting();
      return;
    }
    if (this.#options.dropsWaitingAtEnd) this.#queue.dropWaiting();
    if (conversation.status === "error" || explanation !== undefined) {
      void this.#say(this.#texts.taskFailed, "failed");
      return;
    }
    const task = this.#task;
    task.isClosing = true;
    void this.#close(task, answer ? collectFinalText(answer) : "").finally(() => {
      task.isClosing = false;
    });
  }

  async #close(task: Task, answer: string): Promise<void> {
    const isCurrent = () => task === this.#task;
    const { onNextSteps, spokenParts } = this.#options;
    if (spokenParts) {
      for (const part of spokenParts(answer)) void this.#say(part, "final");
      return;
    }
    const summary = await summarizeFinal(wordsOf(answer), task.history.join("\n"), this.#language);
    if (!isCurrent()) return;
    void this.#say(summary, "final");
    if (onNextSteps) {
      const written = extractNextStepOptions(answer);
      const options = written.length > 0 ? written : await detectNextStepOptionsByLLM(answer);
      if (!isCurrent()) return;
      if (options.length > 0) {
        onNextSteps(options);
        const offer = await summarizeNextSteps(options, this.#language);
        if (isCurrent()) void this.#say(offer, "next-step");
        return;
      }
    }
    const { taskCompleted } = this.#texts;
    const { completedNotices } = marlunTexts[this.#language].broadcast;
    const notice = await summarizeCompleted([taskCompleted, ...completedNotices], this.#language);
    if (isCurrent()) void this.#say(notice, "completed");
  }

  async #summarize(): Promise<void> {
    const task = this.#task;
    const answer = this.#seen && lastAnswerOf(this.#seen);
    const runLog = answer ? collectMidText(answer) : "";
    if (task.isSummarizing || task.isConfirming) return;
    if (runLog.length < SHORTEST_LOG || runLog === task.summarizedLog) return this.#hintAtWaiting();
    task.summarizedLog = runLog;
    task.isSummarizing = true;
    const write = this.#options.writeProgress ?? summarizeProgress;
    const text = await write(runLog, task.history.join("\n"), this.#language).catch((error) => {
      log.warn("The progress could not be summed up", error);
      return "";
    });
    task.isSummarizing = false;
    if (task !== this.#task || !task.isRunning) return;
    if (text) {
      task.hasHinted = false;
      void this.#say(text, "progress");
    } else this.#hintAtWaiting();
  }

  #hintAtWaiting(): void {
    const { waitingHint } = this.#texts;
    if (!waitingHint || this.#task.hasHinted || this.#queue.silentForMs < WAITING_HINT_IDLE_MS) return;
    this.#task.hasHinted = true;
    void this.#say(waitingHint, "waiting");
  }

  async #beat(): Promise<void> {
    const task = this.#task;
    if (task.isBeating || task.isConfirming || this.#queue.silentForMs < HEARTBEAT_IDLE_MS) return;
    const answer = this.#seen && lastAnswerOf(this.#seen);
    const names = answer ? getActiveToolNames(answer) : [];
    task.isBeating = true;
    const text = (await summarizeHeartbeat(names, this.#language)) || this.#texts.heartbeatIdle;
    task.isBeating = false;
    const isStillSilent = this.#queue.silentForMs >= HEARTBEAT_IDLE_MS;
    if (task === this.#task && task.isRunning && isStillSilent) void this.#say(text, "heartbeat");
  }

  /** An expert counts as having joined once the run's own words name it. */
  #announceExperts(answer: ChatAssistantMessage): void {
    const { experts, isConfirming } = this.#task;
    if (isConfirming) return;
    const unknown = getExpertNamesFromToolCalls(answer).filter((name) => !experts.includes(name));
    if (unknown.length === 0) return;
    const runLog = collectMidText(answer);
    const { expertDelegating, expertCoordinated } = this.#texts;
    const from = experts.at(-1);
    for (const name of unknown) {
      if (!runLog.includes(name)) continue;
      experts.push(name);
      void this.#say(
        from ? format(expertDelegating, { from, to: name }) : format(expertCoordinated, { name }),
        "expert",
      );
    }
  }
}
