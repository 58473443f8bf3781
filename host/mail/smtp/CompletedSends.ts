import type { MailSendResult } from "../../../shared/mail.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";

const MEMORY_MS = 24 * 3_600_000;

/** Lets a mail leave once, however often it is asked for. */
export class CompletedSends {
  readonly #results = new Map<string, { at: number; result: MailSendResult }>();
  readonly #queues = new KeyedQueues();

  /** Sends with one key take turns, so the later ones find the first one's result. A failure is not remembered. */
  once(key: string | undefined, send: () => Promise<MailSendResult>): Promise<MailSendResult> {
    for (const [known, { at }] of this.#results) if (Date.now() - at > MEMORY_MS) this.#results.delete(known);
    if (!key) return send();
    return this.#queues.run(key, async () => {
      const earlier = this.#results.get(key);
      if (earlier) return { ...earlier.result, duplicate: true };
      const result = await send();
      this.#results.set(key, { at: Date.now(), result });
      return result;
    });
  }
}
