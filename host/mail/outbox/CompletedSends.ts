import type { MailSendResult } from "../../../shared/mail.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import type { KeyedSend, MailDeliveryJournal } from "../MailDeliveryJournal.ts";

const MEMORY_MS = 24 * 3_600_000;

export type NoteResult = (result: MailSendResult) => void;

/** Lets a mail leave once, however often it is asked for within a day, also after a crash. */
export class CompletedSends {
  readonly #journal: MailDeliveryJournal;
  readonly #sends: Map<string, KeyedSend>;
  readonly #queues = new KeyedQueues();

  constructor(journal: MailDeliveryJournal) {
    this.#journal = journal;
    this.#sends = new Map(journal.keyedSends(Date.now() - MEMORY_MS));
  }

  /**
   * Sends with one key take turns, so the later ones find the first one's result. A failure is not remembered. What
   * `send` notes under way holds if the program ends before it does. A mail that had left before `wantedAgainAt` leaves
   * once more.
   */
  async once(
    key: string | undefined,
    send: (note: NoteResult) => Promise<MailSendResult>,
    wantedAgainAt = 0,
  ): Promise<KeyedSend> {
    for (const [known, { at }] of this.#sends) if (Date.now() - at > MEMORY_MS) this.#sends.delete(known);
    if (!key) return { result: await send(() => {}), at: Date.now() };
    return this.#queues.run(key, async () => {
      const earlier = this.#sends.get(key);
      if (earlier && earlier.at >= wantedAgainAt)
        return { ...earlier, result: { ...earlier.result, duplicate: true } };
      const note = (result: MailSendResult) => {
        const completed = { result, at: Date.now() };
        this.#journal.noteKeyedSend(key, completed);
        return completed;
      };
      try {
        const completed = note(await send(note));
        this.#sends.set(key, completed);
        return completed;
      } catch (failure) {
        // An earlier one has left all the same.
        if (earlier) this.#journal.noteKeyedSend(key, earlier);
        else this.#journal.forgetKeyedSend(key);
        throw failure;
      }
    });
  }
}
