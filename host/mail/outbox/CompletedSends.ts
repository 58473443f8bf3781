import type { MailSendResult } from "../../../shared/mail.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import type { KeyedSend, MailDeliveryJournal } from "../MailDeliveryJournal.ts";

const MEMORY_MS = 24 * 3_600_000;

export type NoteResult = (result: MailSendResult) => void;

export interface CompletedSend extends KeyedSend {
  /** Another mail of this `looseKey`, of a run that the program's end has cut off. */
  isCutOff?: boolean;
}

/** Lets a mail leave once, however often it is asked for within a day, also after a crash. */
export class CompletedSends {
  readonly #journal: MailDeliveryJournal;
  readonly #sends: Map<string, KeyedSend>;
  readonly #queues = new KeyedQueues();

  constructor(journal: MailDeliveryJournal) {
    this.#journal = journal;
    this.#sends = new Map(journal.keyedSends(Date.now() - MEMORY_MS));
  }

  has(key: string): boolean {
    const earlier = this.#sends.get(key);
    return earlier !== undefined && Date.now() - earlier.at <= MEMORY_MS;
  }

  /**
   * Sends with one key take turns, so the later ones find the first one's result. A failure is not remembered; what
   * `send` notes before its end holds if that never comes. If the program ends before `forget` has the `looseKey`, the
   * next send with it is told, once: who goes on after a crash writes the mail in other words.
   */
  async once(
    key: string | undefined,
    send: (note: NoteResult) => Promise<MailSendResult>,
    looseKey?: string,
  ): Promise<CompletedSend> {
    for (const [known, { at }] of this.#sends) if (Date.now() - at > MEMORY_MS) this.#sends.delete(known);
    if (!key) return { result: await send(() => {}), at: Date.now() };
    return this.#queues.run(key, async () => {
      const cutOff = looseKey ? this.#sends.get(looseKey) : undefined;
      if (looseKey && cutOff) this.forget(looseKey);
      const same = this.#sends.get(key);
      const earlier = same ?? cutOff;
      if (earlier) return { ...earlier, result: { ...earlier.result, duplicate: true }, isCutOff: !same };
      const note = (result: MailSendResult) => {
        const completed = { result, at: Date.now() };
        for (const one of [key, looseKey]) if (one) this.#journal.noteKeyedSend(one, completed);
        return completed;
      };
      try {
        const completed = note(await send(note));
        this.#sends.set(key, completed);
        return completed;
      } catch (failure) {
        for (const one of [key, looseKey]) if (one) this.forget(one);
        throw failure;
      }
    });
  }

  forget(key: string): void {
    this.#sends.delete(key);
    this.#journal.forgetKeyedSend(key);
  }
}
