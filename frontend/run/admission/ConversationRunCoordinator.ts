/** Admits one run at a time for each conversation. */
export class ConversationRunCoordinator {
  readonly #leases = new Map<string, Promise<void>>();

  /**
   * Gives "busy", without calling `run`, when the conversation has a run already. Otherwise gives or throws what `run`
   * does.
   */
  async submit<Result>(conversationId: string, run: () => Promise<Result>): Promise<"busy" | Result> {
    if (this.#leases.has(conversationId)) return "busy";
    const lease = Promise.withResolvers<void>();
    this.#leases.set(conversationId, lease.promise);
    try {
      return await run();
    } finally {
      this.#leases.delete(conversationId);
      lease.resolve();
    }
  }

  /** Resolves when the conversation's run has ended, however it ended; at once when there is none. */
  async waitUntilIdle(conversationId: string): Promise<void> {
    await this.#leases.get(conversationId);
  }

  async waitUntilAllIdle(): Promise<void> {
    await Promise.all(this.#leases.values());
  }
}
