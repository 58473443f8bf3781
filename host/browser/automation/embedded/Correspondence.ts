/**
 * Whoever has read several conversations may answer one with another in mind, and would hear from the result alone to
 * whom the letter went. So a call that has not gone to the conversation itself writes, and leaves the sending to the next.
 */
export class Correspondence {
  readonly #unanswered = new Set<string>();
  /** Of these, where it has been since the last letter. */
  readonly #visited = new Set<string>();
  #last: string | undefined;
  /** Those that stood open as this call pressed something; none, where it has opened a page. */
  readonly #left = new Set<string | undefined>();
  #doubtful: string | undefined;
  /** Where a doubtful letter stands, as the agent has heard. */
  #told: string | undefined;

  beginCall(): void {
    this.#told = this.#doubtful;
    this.#doubtful = undefined;
    this.#left.clear();
  }

  noteRead(conversation: string): void {
    // To see that the letter has gone.
    if (!conversation || conversation === this.#last) return;
    this.#unanswered.add(conversation);
    this.noteVisit(conversation);
  }

  /** A page of messages opens with one of which the agent may not know yet. */
  noteVisit(conversation: string): void {
    if (this.#unanswered.has(conversation)) this.#visited.add(conversation);
  }

  noteMove(from?: string): void {
    this.#left.add(from);
  }

  noteLetter(conversation: string): void {
    const meant = this.#visited.size > 0 ? this.#visited : this.#unanswered;
    const hasCome = [...this.#left].some((each) => each !== conversation);
    if (hasCome || [...meant].every((each) => each === conversation)) this.#noteAnswer(conversation);
    else this.#doubtful = conversation;
  }

  /** Before anything that could send it. */
  requireSure(): void {
    if (this.#doubtful !== undefined)
      throw new Error(
        `还没有点击：你读过几个对话，这段文字写在“${this.#doubtful}”中。没错就再点；否则清空，先打开要回复的对话。`,
      );
    if (this.#told !== undefined) this.#noteAnswer(this.#told);
  }

  #noteAnswer(conversation: string): void {
    this.#last = conversation;
    this.#told = undefined;
    this.#unanswered.delete(conversation);
    this.#visited.clear();
  }
}
