import { createStore } from "zustand/vanilla";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { RunRefusedError } from "../../run/RunRefusedError.ts";
import { format, getLocale, getTexts, languageOf } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import type { MarlunInstance } from "../avatar/MarlunInstance.ts";
import { type Clock, pageClock } from "../broadcast/Clock.ts";
import { summarizeChatIntent } from "../broadcast/summaries/summaries.ts";
import { type BroadcastOptions, TaskBroadcast } from "../broadcast/TaskBroadcast.ts";
import { TurnTaker } from "../broadcast/TurnTaker.ts";
import { readingTime } from "../kit/readingTime.ts";
import type { MainViewProps } from "../products/DigitalHumanProduct.ts";
import { PresentedConversation, type PresentedConversationOptions } from "./PresentedConversation.ts";
import { SegmentMerger } from "./SegmentMerger.ts";
import { isInterruptionOfWork, isInterruptUtterance, quoted, stripWakeWord } from "./utterances.ts";

const HINT_MS = 6000;
const RECENT_REQUESTS = 5;
/** After the answer has been read. */
const LEFT_ALONE_MS = 60_000;

const log = createLogger("presenter");

/** The whole page takes turns. */
const casualReplies = new TurnTaker();

export interface PresenterState {
  /**
   * - "listening": what is heard is being collected.
   * - "processing": a request is being understood or run.
   * - "speaking": the figure answers small talk.
   */
  phase: "idle" | "listening" | "processing" | "speaking";
  /** What has been collected. */
  heard: string;
  /** The task that runs, or ran last, and how many there have been. */
  task: { index: number; text: string } | undefined;
  /** Why something that was said has no effect. */
  hint: string;
  /** Why the last task could not begin. */
  problem: string;
  /** The next request is a task, whatever it sounds like. */
  skipsSmallTalk: boolean;
  /** How many people have come and gone. */
  visits: number;
}

export interface PresenterOptions
  extends Pick<MainViewProps, "product" | "config" | "conversationId">,
    Pick<PresentedConversationOptions, "findPlace" | "runTurn" | "isForVisitors"> {
  avatar: MarlunInstance;
  broadcast?: Omit<BroadcastOptions, "speaker" | "conversation" | "clock">;
  /** Everything that is said is a request, and none of it small talk. */
  takesEverything?: boolean;
  /** While the figure speaks, it can only be stopped. */
  finishesSpeaking?: boolean;
  /** May take an utterance for itself, such as one that closes a dialog; then it returns true. */
  onUtterance?: (text: string) => boolean;
  /** The task that a request stands for, such as an option that was offered; nothing when it stands for itself. */
  findTask?: (request: string) => Promise<string | undefined>;
  clock?: Clock;
}

/** A screen at work: it hears requests, runs them as tasks of its conversation, and has the figure tell about them. */
export class TaskPresenter {
  readonly store = createStore<PresenterState>(() => ({
    phase: "idle",
    heard: "",
    task: undefined,
    hint: "",
    problem: "",
    skipsSmallTalk: false,
    visits: 0,
  }));
  readonly conversation: PresentedConversation;
  readonly broadcast: TaskBroadcast;
  readonly #options: PresenterOptions;
  readonly #clock: Clock;
  readonly #merger: SegmentMerger;
  readonly #stopsListening: (() => void)[];
  #cancelHint = () => {};
  #cancelFarewell = () => {};
  /** Changes with each request and each interruption, so that what comes late finds itself outdated. */
  #turn = {};

  constructor(options: PresenterOptions) {
    const { avatar, product, clock = pageClock } = options;
    this.#options = options;
    this.#clock = clock;
    this.conversation = new PresentedConversation({ ...options, productId: product.id });
    this.broadcast = new TaskBroadcast({
      ...options.broadcast,
      speaker: avatar,
      conversation: () => this.conversation.current,
      clock,
    });
    this.#merger = new SegmentMerger((text) => void this.#understand(text), clock);
    this.#stopsListening = [
      avatar.onUserMessage((text) => this.hear(text)),
      avatar.onVoiceInput(({ status }) => this.#merger.setSpoken(status === 0)),
    ];
    if (options.isForVisitors) this.store.subscribe(() => this.#awaitFarewell());
  }

  get heedsSmallTalk(): boolean {
    return !this.#options.takesEverything;
  }

  /** Pieces of a request have been heard, and more may come. */
  get isCollecting(): boolean {
    return this.#merger.text !== "";
  }

  /** An utterance that was recognised, or typed. */
  hear(text: string): void {
    const { chat } = getTexts(marlunTexts);
    if (this.#options.onUtterance?.(text)) return;
    if (this.#isInterruption(text)) this.interrupt();
    else if (this.conversation.isRunning) this.#hint(format(chat.blockedRunning, { text: quoted(text) }));
    else if (this.store.getState().phase === "processing")
      this.#hint(format(chat.blockedWait, { text: quoted(text) }));
    else if (this.#options.finishesSpeaking && this.broadcast.isBroadcasting)
      this.#hint(format(chat.blockedSpeaking, { text: quoted(text) }));
    else {
      this.#hint("");
      this.store.setState({ phase: "listening" });
      this.#merger.add(text);
      if (this.#merger.text) this.store.setState({ heard: this.#merger.text });
    }
  }

  /** Stops the task and whatever is being said. */
  interrupt(): void {
    this.#turn = {};
    this.#merger.clear();
    this.conversation.stop();
    this.broadcast.interrupt();
    this.#hint("");
    this.store.setState({ phase: "idle", heard: "" });
  }

  /** Runs a request as a task; settles when it has ended, and never fails. */
  async execute(text: string): Promise<void> {
    const turn = {};
    this.#turn = turn;
    const index = (this.store.getState().task?.index ?? 0) + 1;
    this.store.setState({
      phase: "processing",
      heard: "",
      problem: "",
      skipsSmallTalk: false,
      task: { index, text },
    });
    this.broadcast.begin(text);
    try {
      await this.conversation.run(text);
    } catch (error) {
      log.warn("The task has failed", error);
      // Of a run that has begun, the answer tells what went wrong.
      if (turn === this.#turn && error instanceof RunRefusedError && error.reason !== "stopped") {
        this.broadcast.reportRefusal();
        this.store.setState({ problem: error.message });
      }
    }
    if (turn !== this.#turn) return;
    this.#hint("");
    this.store.setState({ phase: "idle" });
  }

  /** Runs the last task once more, which could not begin. */
  retry(): void {
    const { task } = this.store.getState();
    if (task) void this.execute(task.text);
  }

  skipSmallTalkOnce(): void {
    this.store.setState((state) => ({ skipsSmallTalk: !state.skipsSmallTalk }));
  }

  /** A task that runs goes on in its conversation. */
  dispose(): void {
    if (this.conversation.isRunning) {
      const { taskGoesOn: title, taskGoesOnHint: message } = getTexts(marlunTexts).view;
      useToastStore.getState().addToast({ type: "info", title, message, duration: 8000 });
    }
    this.#turn = {};
    for (const stop of this.#stopsListening) stop();
    this.#cancelHint();
    this.#cancelFarewell();
    this.#merger.clear();
    this.broadcast.dispose();
  }

  #isInterruption(text: string): boolean {
    const isAtWork =
      this.conversation.isRunning ||
      this.store.getState().phase === "processing" ||
      this.broadcast.isBroadcasting;
    if (!isAtWork) return isInterruptUtterance(text);
    return isInterruptionOfWork(stripWakeWord(text, this.#options.config.wakeWord) || text);
  }

  async #understand(merged: string): Promise<void> {
    const turn = {};
    this.#turn = turn;
    // Something else may have begun to run the conversation meanwhile.
    if (!merged || this.conversation.isRunning) {
      this.store.setState({ phase: "idle", heard: "" });
      return;
    }
    this.store.setState({ phase: "processing", heard: merged });
    const task = await this.#options.findTask?.(merged);
    if (turn !== this.#turn) return;
    if (task) return this.execute(task);
    const called = stripWakeWord(merged, this.#options.config.wakeWord);
    const { skipsSmallTalk } = this.store.getState();
    const isTask = called !== undefined || skipsSmallTalk || !this.heedsSmallTalk;
    const { isForVisitors = false } = this.#options;
    const mayBeAnother = isForVisitors && this.conversation.id !== undefined;
    const intent =
      mayBeAnother || !isTask ? await summarizeChatIntent(merged, this.#getRecentUserMessages()) : "人机指令";
    if (turn !== this.#turn) return;
    if (isForVisitors && (skipsSmallTalk || intent === "换人")) this.conversation.leave();
    if (isTask || intent !== "人人闲聊") return this.execute(called || merged);
    this.store.setState({ phase: "speaking", heard: "" });
    const { chat } = marlunTexts[languageOf(merged) ?? getLocale()];
    await this.broadcast.speakNow(casualReplies.take(chat.casualReplies));
    if (turn === this.#turn && this.store.getState().phase === "speaking")
      this.store.setState({ phase: "idle" });
  }

  /** Whatever is heard or done puts it off. */
  #awaitFarewell(): void {
    this.#cancelFarewell();
    if (this.conversation.id === undefined) return;
    const answer = this.conversation.current?.messages.at(-1);
    const wait = LEFT_ALONE_MS + (answer ? readingTime(textOf(answer)) : 0);
    this.#cancelFarewell = this.#clock.after(wait, () => {
      const isAtWork = this.conversation.isRunning || this.broadcast.isBroadcasting;
      if (isAtWork || this.store.getState().phase !== "idle") return this.#awaitFarewell();
      this.conversation.leave();
      this.store.setState(({ visits }) => ({ task: undefined, problem: "", visits: visits + 1 }));
    });
  }

  #getRecentUserMessages(): string[] {
    const messages = this.conversation.current?.messages ?? [];
    return messages
      .filter(({ role }) => role === "user")
      .slice(-RECENT_REQUESTS)
      .map(textOf)
      .filter(Boolean);
  }

  #hint(hint: string): void {
    this.#cancelHint();
    this.store.setState({ hint });
    if (hint) this.#cancelHint = this.#clock.after(HINT_MS, () => this.store.setState({ hint: "" }));
  }
}
