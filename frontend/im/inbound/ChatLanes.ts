import { delay } from "../../shell/boot/backendHealth.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";

/** A picture and its question, or three forwards, come as several messages: after this pause they are answered as one. */
const PAUSE_MS = 300;
/** When the running turn does not take a message (the agent has not begun yet), it is offered again after this time. */
const RETRY_MS = 500;
const MAX_CONCURRENT_IM = 5;

interface ChatWork {
  /**
   * Answers the messages as one, until `signal` ends that. Once the answer stands and is only to be delivered, it calls
   * `onAnswered`: what comes then belongs to the next turn. Never fails.
   */
  answer(messages: NormalizedIMMessage[], signal: AbortSignal, onAnswered: () => void): Promise<void>;
  /** Puts a message into the chat's running turn. False when that does not take it. */
  join(message: NormalizedIMMessage): Promise<boolean>;
  /** Called when the messages have been answered, or are not wanted any more. */
  settle(messages: NormalizedIMMessage[]): void;
  /** Called when all places are taken: `running` chats are being answered, and this one is number `position` of those that wait. */
  onWaiting(message: NormalizedIMMessage, running: number, position: number): void;
  /** Whether the message is to be taken alone. */
  isCommand(message: NormalizedIMMessage): boolean;
  /** Whether it takes back what the chat has asked for before. */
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
 * Answers each chat in one turn at a time, and at most `MAX_CONCURRENT_IM` chats at once beside the user's own. What
 * somebody writes during his turn goes into it, or waits for the next one: nothing is dropped unless he begins anew. After
 * `close` no new turn begins.
 */
export class ChatLanes {
  readonly #work: ChatWork;
  readonly #closed = Promise.withResolvers<void>();
  #isClosed = false;
  #running = 0;
  /** The messages of each chat that no turn has taken yet. */
  readonly #written = new Map<string, NormalizedIMMessage[]>();
  readonly #turns = new Map<string, Turn>();
  readonly #served = new Map<string, Promise<void>>();
  /** Chats that wait for one of the `MAX_CONCURRENT_IM` places, in their order. */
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

  /** Resolves when the turns that are under way have ended; gives what nobody answers any more, chat by chat. */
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
      // However many strangers keep the agent busy, the user gets through to it.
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
   * Puts what is written during the turn into it, one message after another. A correction such as "Stop! Not that price"
   * would else be read only when the agent has sent its mail.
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
