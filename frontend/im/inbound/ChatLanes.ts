import { delay } from "../../shell/boot/backendHealth.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";

/** Whoever types on a phone sends one sentence in several messages, some seconds apart. */
export const PAUSE_MS = 3000;
const LONGEST_PAUSE_MS = 15_000;
const MAX_CONCURRENT_IM = 5;

interface ChatWork {
  /** Takes what one person has written since the chat's last turn as one message. Never fails. */
  answer(message: NormalizedIMMessage, parts: NormalizedIMMessage[]): Promise<void>;
  /** Others are being answered; `position` is the chat's place among those that wait. */
  onWaiting(message: NormalizedIMMessage, running: number, position: number): void;
  /** Whether the message is to be taken alone. */
  isCommand(message: NormalizedIMMessage): boolean;
}

/**
 * Gives each chat one turn at a time, and only so many chats at once. Nothing that is written is dropped: it waits for the
 * chat's next turn. Lanes that were closed answer nothing more.
 */
export class ChatLanes {
  readonly #work: ChatWork;
  readonly #closed = Promise.withResolvers<void>();
  #isClosed = false;
  #running = 0;
  /** What each chat has written since its last turn began, and when it wrote last. */
  readonly #written = new Map<string, NormalizedIMMessage[]>();
  readonly #lastTimes = new Map<string, number>();
  readonly #served = new Map<string, Promise<void>>();
  /** For a free place, in their order. */
  readonly #waiting: (() => void)[] = [];

  constructor(work: ChatWork) {
    this.#work = work;
  }

  add(chat: string, message: NormalizedIMMessage): void {
    this.#written.set(chat, [...(this.#written.get(chat) ?? []), message]);
    this.#lastTimes.set(chat, Date.now());
    if (!this.#served.has(chat)) this.#served.set(chat, this.#serve(chat));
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
      await this.#pause(chat);
      await this.#findPlace(chat);
      if (this.#isClosed) return;
      const parts = this.#takeTurn(chat);
      const newest = parts.at(-1);
      if (newest)
        await this.#work.answer({ ...newest, text: parts.map(({ text }) => text).join("\n") }, parts);
      const next = this.#waiting.shift();
      if (next) next();
      else this.#running--;
    }
    this.#served.delete(chat);
    this.#lastTimes.delete(chat);
  }

  /** Until nothing more has come for a while. */
  async #pause(chat: string): Promise<void> {
    const end = Date.now() + LONGEST_PAUSE_MS;
    while (!this.#isClosed) {
      const quietFrom = (this.#lastTimes.get(chat) ?? 0) + PAUSE_MS;
      const rest = Math.min(quietFrom, end) - Date.now();
      if (rest <= 0) return;
      await Promise.race([delay(rest), this.#closed.promise]);
    }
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

  /** In a thread several people write: each has a turn of his own. */
  #takeTurn(chat: string): NormalizedIMMessage[] {
    const written = this.#written.get(chat) ?? [];
    const [first] = written;
    const isAlone = first && this.#work.isCommand(first);
    const end = written.findIndex(
      (message, place) =>
        place > 0 && (isAlone || message.senderId !== first?.senderId || this.#work.isCommand(message)),
    );
    const parts = end < 0 ? written : written.slice(0, end);
    if (end < 0) this.#written.delete(chat);
    else this.#written.set(chat, written.slice(end));
    return parts;
  }
}
