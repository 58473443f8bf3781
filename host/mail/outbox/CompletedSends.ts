import type { MailSendResult } from "../../../shared/mail.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import type { KeyedSend, MailDeliveryJournal } from "../MailDeliveryJournal.ts";

const MEMORY_MS = 24 * 3_600_000;

export type NoteResult = (result: MailSendResult) => void;

/** Lets a mail leave only once, even if it is ordered several times within a day, or the program crashes. */
export class CompletedSends {
  readonly #journal: MailDeliveryJournal;
  readonly #sends: Map<string, KeyedSend>;
  readonly #queues = new KeyedQueues();

  constructor(journal: MailDeliveryJournal) {
    this.#journal = journal;
    this.#sends = new Map(journal.keyedSends(Date.now() - MEMORY_MS));
  }

  /**
   * Sends with the same key run one after another, so the later ones find the result of the first. After a failure the
   * next one tries again. If the program ends during a send, what `send` last passed to `note` counts as its result. A
   * mail that left before `wantedAgainAt` is sent once more.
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
        // This try has failed, but an earlier one had sent the mail. The journal must still say so.
        if (earlier) this.#journal.noteKeyedSend(key, earlier);
        else this.#journal.forgetKeyedSend(key);
        throw failure;
      }
    });
  }
}
