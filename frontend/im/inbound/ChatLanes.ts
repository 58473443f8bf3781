import { delay } from "../../shell/boot/backendHealth.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";

/**
 * People often send several messages for one question, such as a picture and then what they want to know about it. A
 * turn begins only after this pause, and answers them together.
 */
const PAUSE_MS = 300;
/** A running turn refuses messages until its agent has begun. They are offered to it again after this time. */
const RETRY_MS = 500;
const MAX_CONCURRENT_IM = 5;

interface ChatWork {
  /**
   * Answers the messages together, unless `signal` aborts. Calls `onAnswered` when the answer is complete and only has
   * to be delivered: messages that come later belong to the next turn. Never fails.
   */
  answer(messages: NormalizedIMMessage[], signal: AbortSignal, onAnswered: () => void): Promise<void>;
  /** Adds a message to the chat's running turn. Returns false if the turn does not take it. */
  join(message: NormalizedIMMessage): Promise<boolean>;
  /** Called when the messages have been answered, or were dropped because the sender began anew. */
  settle(messages: NormalizedIMMessage[]): void;
  /** Called when a chat has to wait while `running` others are being answered. `position` is its place in the queue. */
  onWaiting(message: NormalizedIMMessage, running: number, position: number): void;
  /** Whether the message, such as "/reset", must get a turn of its own and not be answered together with others. */
  isCommand(message: NormalizedIMMessage): boolean;
  /** Whether the message begins the chat anew: the running turn is stopped, and waiting messages are dropped. */
  isReset(message: NormalizedIMMessage): boolean;
  isFromUser(message: NormalizedIMMessage): boolean;
}

interface Turn {
  parts: NormalizedIMMessage[];
  stop: AbortController;
  ended: Promise<void>;
  hasEnded: boolean;
  joining?: Promise<void> | undefined;
}

/**
 * Answers each chat in one turn at a time, and at most `MAX_CONCURRENT_IM` chats at once; the user's own chats don't
 * count. A message that comes during a turn is added to it, or waits for the next one. Messages are dropped only if
 * their sender begins anew. After `close`, no new turn begins.
 */
export class ChatLanes {
  readonly #work: ChatWork;
  readonly #closed = Promise.withResolvers<void>();
  #isClosed = false;
  #running = 0;
  /** For each chat, the messages that no turn has taken yet. */
  readonly #written = new Map<string, NormalizedIMMessage[]>();
  readonly #turns = new Map<string, Turn>();
  readonly #served = new Map<string, Promise<void>>();
  /** Each function lets one waiting chat begin its turn. The chat that has waited longest comes first. */
  readonly #waiting: (() => void)[] = [];

  constructor(work: ChatWork) {
    this.#work = work;
  }

  add(chat: string, message: NormalizedIMMessage): void {
    const turn = this.#turns.get(chat);
    if (this.#work.isReset(message)) {
      if (!turn?.hasEnded) turn?.stop.abort();
      this.#work.settle(this.#written.get(chat) ?? []);
      this.#written.delete(chat);
    }
    this.#written.set(chat, [...(this.#written.get(chat) ?? []), message]);
    if (!this.#served.has(chat)) this.#served.set(chat, this.#serve(chat));
    if (turn && !turn.joining) turn.joining = this.#join(chat, turn);
  }

  /** Resolves when the running turns have ended. Returns the messages that will get no answer, grouped by chat. */
  async close(): Promise<NormalizedIMMessage[][]> {
    this.#isClosed = true;
    this.#closed.resolve();
    const left = [...this.#written.values()];
    await Promise.all(this.#served.values());
    return left;
  }

  async #serve(chat: string): Promise<void> {
    while (this.#written.has(chat)) {
      await Promise.race([delay(PAUSE_MS), this.#closed.promise]);
      // The user's own messages never wait for a free place: strangers could otherwise keep the agent busy and lock him
      // out.
      const needsPlace = !this.#written.get(chat)?.some((message) => this.#work.isFromUser(message));
      if (needsPlace) await this.#findPlace(chat);
      if (this.#isClosed) return;
      await this.#takeTurn(chat);
      if (needsPlace) this.#leavePlace();
    }
    this.#served.delete(chat);
  }

  async #takeTurn(chat: string): Promise<void> {
    const written = this.#written.get(chat) ?? [];
    const command = written.findIndex((message) => this.#work.isCommand(message));
    const parts = written.slice(0, command < 0 ? undefined : command || 1);
    this.#take(chat, parts);
    const { promise: ended, resolve } = Promise.withResolvers<void>();
    const turn: Turn = { parts, stop: new AbortController(), ended, hasEnded: false };
    this.#turns.set(chat, turn);
    const end = () => {
      turn.hasEnded = true;
      resolve();
    };
    await this.#work.answer([...parts], turn.stop.signal, end);
    end();
    await turn.joining;
    this.#turns.delete(chat);
    this.#work.settle(turn.parts);
  }

  /**
   * Adds messages that come during the turn to it, one after another. If they waited for the next turn, the agent would
   * read a correction such as "Stop! Not that price" only after it has sent the mail.
   */
  async #join(chat: string, turn: Turn): Promise<void> {
    while (!turn.hasEnded) {
      const [next] = this.#written.get(chat) ?? [];
      if (!next || this.#work.isCommand(next)) break;
      if (await this.#work.join(next)) {
        this.#take(chat, [next]);
        turn.parts.push(next);
      } else await Promise.race([delay(RETRY_MS), turn.ended]);
    }
    turn.joining = undefined;
  }

  #take(chat: string, taken: NormalizedIMMessage[]): void {
    const left = (this.#written.get(chat) ?? []).filter((message) => !taken.includes(message));
    if (left.length > 0) this.#written.set(chat, left);
    else this.#written.delete(chat);
  }

  async #findPlace(chat: string): Promise<void> {
    if (this.#isClosed) return;
    if (this.#running < MAX_CONCURRENT_IM) {
      this.#running++;
      return;
    }
    const free = new Promise<void>((resolve) => this.#waiting.push(resolve));
    const newest = this.#written.get(chat)?.at(-1);
    if (newest) this.#work.onWaiting(newest, this.#running, this.#waiting.length);
    await Promise.race([free, this.#closed.promise]);
  }

  #leavePlace(): void {
    const next = this.#waiting.shift();
    if (next) next();
    else this.#running--;
  }
}
