/**
 * Conversations whose title is still the placeholder from their first message. A title that the model proposes may
 * replace it once.
 */
class GeneratedTitleGate {
  readonly #pending = new Set<string>();

  markPending(conversationId: string): void {
    this.#pending.add(conversationId);
  }

  isPending(conversationId: string): boolean {
    return this.#pending.has(conversationId);
  }

  /**
   * Whether the conversation may still take a title from the model. It may only once, so the next call returns false.
   */
  claim(conversationId: string): boolean {
    return this.#pending.delete(conversationId);
  }

  release(conversationId: string): void {
    this.#pending.delete(conversationId);
  }
}

export const generatedTitleGate = new GeneratedTitleGate();
