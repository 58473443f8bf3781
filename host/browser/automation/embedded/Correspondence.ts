import { LETTER } from "../../../../shared/pageAutomation.ts";

/** A letter, or an offer in several fields. */
interface Answer {
  conversation: string;
  fields: Set<string>;
  /** The agent has gone there for it, or has heard where it stands. */
  isSure: boolean;
  isHeld?: true;
  isSent?: true;
}

/**
 * Whoever has read several conversations or inquiries may answer one with another in mind, and would hear from the
 * result alone who has got it. So a call that has not gone there itself writes, and leaves the sending to the next.
 */
export class Correspondence {
  /** With the fields of each. */
  readonly #unanswered = new Map<string, string[]>();
  /** Of these, where it has been since the last answer. */
  readonly #visited = new Set<string>();
  /** What it has read since then of pages in which a form comes only when asked for. */
  #formless: string[] = [];
  #answer: Answer | undefined;
  /** Those that stood open as this call pressed something; none, where it has opened a page. */
  readonly #left = new Set<string | undefined>();

  beginCall(): void {
    if (this.#answer?.isHeld) this.#answer.isSure = true;
    this.#left.clear();
  }

  noteRead(conversation: string, fields: string[]): void {
    // To see that the answer has gone.
    if (conversation === this.#answer?.conversation) return;
    this.#unanswered.set(conversation, fields);
    this.noteVisit(conversation);
  }

  noteFormless(text: string): void {
    if (!this.#answer?.isSent || !isOf(this.#answer, text))
      this.#formless = [...this.#formless.slice(-9), text];
  }

  /** A page of messages opens with one of which the agent may not know yet. */
  noteVisit(conversation: string): void {
    if (this.#unanswered.has(conversation)) this.#visited.add(conversation);
  }

  noteMove(from?: string): void {
    this.#left.add(from);
  }

  noteEntry(conversation: string, field: string, isEmpty: boolean): void {
    const answer = this.#answer?.conversation === conversation ? this.#answer : undefined;
    const isKnown = answer?.fields.has(field);
    if (isEmpty) {
      if (isKnown) this.#answer = undefined;
    } else if (answer && !isKnown) answer.fields.add(field);
    else {
      // The same field once more begins the next answer.
      const isAskedFor = isOf({ conversation }, this.#formless.at(-1));
      const isSure = [...this.#left].some((each) => each !== conversation && (each !== "" || !isAskedFor));
      this.#answer = { conversation, fields: new Set([field]), isSure };
    }
  }

  /** Before anything that could send it. */
  requireSure(): void {
    const answer = this.#answer;
    // One line alone is mostly something to search for.
    if (!answer || answer.isSent || (answer.fields.size === 1 && !answer.fields.has(LETTER))) return;
    const { conversation } = answer;
    const hasReadOthers =
      this.#mayBeMeantFor(answer).some((each) => each !== conversation) ||
      (isOf(answer, this.#formless.at(-1)) && !this.#formless.every((text) => isOf(answer, text)));
    if (!answer.isSure && hasReadOthers) {
      answer.isHeld = true;
      throw new Error(
        `还没有点击：你读过几个对话或询盘，刚才填写的在“${conversation}”中。没错就再点；否则清空，先打开要回复的那个。`,
      );
    }
    answer.isSent = true;
    this.#unanswered.delete(conversation);
    this.#visited.clear();
    this.#formless = [];
  }

  #mayBeMeantFor({ fields }: Answer): string[] {
    const alike = [...this.#unanswered].filter(([, known]) => known.some((field) => fields.has(field)));
    const visited = alike.filter(([conversation]) => this.#visited.has(conversation));
    return (visited.length > 0 ? visited : alike).map(([conversation]) => conversation);
  }
}

/** Steps of a form have headings of their own. */
function isOf({ conversation }: Pick<Answer, "conversation">, text = ""): boolean {
  const [title = ""] = conversation.split(" › ");
  return text.includes(title);
}
