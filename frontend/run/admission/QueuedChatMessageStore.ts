import type { ChatFileAttachment, ChatImageAttachment } from "../../../shared/conversationFiles.ts";
import { Signal } from "../../../shared/Signal.ts";
import { conversationDeleted } from "../../conversations/chat/conversationActions.ts";

/** A message that the user sent while its conversation was running. */
export interface QueuedChatMessage {
  id: string;
  conversationId: string;
  /** May be empty when there are attachments. */
  text: string;
  images: ChatImageAttachment[];
  files: ChatFileAttachment[];
  /** The conversation's folder when the message was queued. */
  workspacePath?: string;
  /** The message is being fed into the running turn. */
  steering?: boolean;
}

const EMPTY: readonly QueuedChatMessage[] = Object.freeze([]);

type Messages = readonly QueuedChatMessage[];

/**
 * Messages that wait for their conversation's run to end. `peek` returns the same array until the queue changes, as
 * React's `useSyncExternalStore` needs it.
 */
export class QueuedChatMessageStore {
  readonly #queues = new Map<string, Messages>();
  readonly #changed = new Signal<string>();

  /** Calls the listener with the id of the conversation whose queue has changed. */
  readonly subscribe = (listener: (conversationId: string) => void): (() => void) =>
    this.#changed.on(listener);

  /** All waiting messages; those of one conversation are in their order. */
  all(): QueuedChatMessage[] {
    return [...this.#queues.values()].flat();
  }

  peek(conversationId: string): Messages {
    return this.#queues.get(conversationId) ?? EMPTY;
  }

  enqueue(
    entry: Pick<QueuedChatMessage, "conversationId" | "text" | "images" | "files" | "workspacePath">,
  ): QueuedChatMessage {
    const id = `queued-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 7)}`;
    const message = { ...entry, id };
    this.#replace(entry.conversationId, [...this.peek(entry.conversationId), message]);
    return message;
  }

  dequeue(conversationId: string): QueuedChatMessage | undefined {
    const [next] = this.peek(conversationId);
    return next && this.remove(conversationId, next.id);
  }

  /** Puts a message whose sending failed at the front of the queue again. */
  prepend(message: QueuedChatMessage): void {
    this.#replace(message.conversationId, [message, ...this.peek(message.conversationId)]);
  }

  /** Changes a message's text. A message that has neither text nor attachments is removed. */
  update(conversationId: string, messageId: string, text: string): void {
    const message = this.#find(conversationId, messageId);
    const trimmed = text.trim();
    if (!trimmed && !message?.images.length && !message?.files.length) this.remove(conversationId, messageId);
    else this.change(conversationId, messageId, { text: trimmed });
  }

  remove(conversationId: string, messageId: string): QueuedChatMessage | undefined {
    const message = this.#find(conversationId, messageId);
    if (!this.#queues.has(conversationId)) return undefined;
    this.#replace(
      conversationId,
      this.peek(conversationId).filter(({ id }) => id !== messageId),
    );
    return message;
  }

  markSteering(conversationId: string, messageId: string, steering: boolean): void {
    this.change(conversationId, messageId, { steering });
  }

  change(conversationId: string, messageId: string, changes: Partial<QueuedChatMessage>): void {
    if (!this.#queues.has(conversationId)) return;
    this.#replace(
      conversationId,
      this.peek(conversationId).map((message) =>
        message.id === messageId ? { ...message, ...changes } : message,
      ),
    );
  }

  /** Empties the queue of a conversation that has been deleted. */
  forget(conversationId: string): void {
    if (this.#queues.has(conversationId)) this.#replace(conversationId, []);
  }

  #find(conversationId: string, messageId: string): QueuedChatMessage | undefined {
    return this.peek(conversationId).find(({ id }) => id === messageId);
  }

  #replace(conversationId: string, messages: Messages): void {
    if (messages.length > 0) this.#queues.set(conversationId, messages);
    else this.#queues.delete(conversationId);
    this.#changed.emit(conversationId);
  }
}

export const queuedChatMessages = new QueuedChatMessageStore();

conversationDeleted.on((conversationId) => queuedChatMessages.forget(conversationId));
