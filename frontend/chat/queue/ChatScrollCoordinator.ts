import { Signal } from "../../../shared/Signal.ts";

/** Asks the message list of a conversation to go to its newest message. */
class ChatScrollCoordinator {
  readonly #requested = new Signal<string>();

  subscribe(listener: (conversationId: string) => void): () => void {
    return this.#requested.on(listener);
  }

  requestFollowLatest(conversationId: string): void {
    this.#requested.emit(conversationId);
  }
}

export const chatScrollCoordinator = new ChatScrollCoordinator();
