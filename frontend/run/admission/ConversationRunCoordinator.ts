/** Admits one run at a time for each conversation. */
export class ConversationRunCoordinator {
  readonly #leases = new Map<string, Promise<void>>();

  /** "busy": the conversation has a run already, and `run` was not called. A failure of `run` is passed on. */
  async submit(conversationId: string, run: () => Promise<void>): Promise<"busy" | "completed"> {
    if (this.#leases.has(conversationId)) return "busy";
    const lease = Promise.withResolvers<void>();
    this.#leases.set(conversationId, lease.promise);
    try {
      await run();
      return "completed";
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
