import type { ChatFileAttachment, ChatImageAttachment } from "../../../shared/conversationFiles.ts";
import { Signal } from "../../../shared/Signal.ts";
import { conversationDeleted } from "../../conversations/chat/conversationActions.ts";

const MAX_RECEIPTS = 64;
const RECEIPT_LIFETIME_MS = 10 * 60_000;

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
  createdAt: number;
  /** Being fed into the running turn. */
  steering?: boolean;
  /** Set once the host took it: the user message that the chat shows for it already. */
  optimisticMessageId?: string;
}

const EMPTY: readonly QueuedChatMessage[] = Object.freeze([]);

type Messages = readonly QueuedChatMessage[];

/**
 * Messages that wait for their conversation's run to end. What `peek` answers changes its identity exactly
 * when the queue changes. Messages that were steered into the run leave receipts, by which the host's echo
 * of them is known.
 */
export class QueuedChatMessageStore {
  readonly #queues = new Map<string, Messages>();
  readonly #receipts = new Map<string, Messages>();
  readonly #changed = new Signal<string>();

  /** Tells the conversation whose queue has changed. */
  readonly subscribe = (listener: (conversationId: string) => void): (() => void) =>
    this.#changed.on(listener);

  /** All that wait, each conversation's in their order. */
  all(): QueuedChatMessage[] {
    return [...this.#queues.values()].flat();
  }

  peek(conversationId: string): Messages {
    return this.#queues.get(conversationId) ?? EMPTY;
  }

  enqueue(
    entry: Pick<QueuedChatMessage, "conversationId" | "text" | "images" | "files" | "workspacePath">,
  ): QueuedChatMessage {
    const now = Date.now();
    const id = `queued-${now.toString(36)}-${Math.random().toString(36).slice(2, 7)}`;
    const message = { ...entry, id, createdAt: now };
    this.#replace(entry.conversationId, [...this.peek(entry.conversationId), message]);
    return message;
  }

  dequeue(conversationId: string): QueuedChatMessage | undefined {
    const [next] = this.peek(conversationId);
    return next && this.remove(conversationId, next.id);
  }

  /** Puts a message that could not be sent back in front. */
  prepend(message: QueuedChatMessage): void {
    this.#replace(message.conversationId, [message, ...this.peek(message.conversationId)]);
  }

  /** A message left without text and attachments goes. */
  update(conversationId: string, messageId: string, text: string): void {
    const message = this.#find(conversationId, messageId);
    const trimmed = text.trim();
    if (!trimmed && !message?.images.length && !message?.files.length) this.remove(conversationId, messageId);
    else this.#change(conversationId, messageId, { text: trimmed });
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
    this.#change(conversationId, messageId, { steering });
  }

  /** The host took the message: it leaves the queue. Answers nothing when its echo was faster. */
  commitSteering(
    conversationId: string,
    messageId: string,
    optimisticMessageId: string,
  ): QueuedChatMessage | undefined {
    const message = this.#find(conversationId, messageId);
    if (!message) return undefined;
    const receipt = { ...message, steering: true, optimisticMessageId };
    const receipts = [...this.#validReceipts(conversationId), receipt];
    this.#receipts.set(conversationId, receipts.slice(-MAX_RECEIPTS));
    this.remove(conversationId, messageId);
    return receipt;
  }

  /** Finds the steered message that the host's echo belongs to, and lets go of it. */
  completeSteering(conversationId: string, echoedText: string): QueuedChatMessage | undefined {
    const text = echoedText.trim();
    const receipts = this.#validReceipts(conversationId);
    const receipt = receipts.find((candidate) => candidate.text.trim() === text);
    this.#store(
      this.#receipts,
      conversationId,
      receipts.filter((candidate) => candidate !== receipt),
    );
    if (receipt) return receipt;
    const inFlight = this.peek(conversationId).find(
      (message) => message.steering && message.text.trim() === text,
    );
    return inFlight && this.remove(conversationId, inFlight.id);
  }

  /** For a conversation that is gone. */
  forget(conversationId: string): void {
    this.#receipts.delete(conversationId);
    if (this.#queues.has(conversationId)) this.#replace(conversationId, []);
  }

  #find(conversationId: string, messageId: string): QueuedChatMessage | undefined {
    return this.peek(conversationId).find(({ id }) => id === messageId);
  }

  #change(conversationId: string, messageId: string, changes: Partial<QueuedChatMessage>): void {
    if (!this.#queues.has(conversationId)) return;
    this.#replace(
      conversationId,
      this.peek(conversationId).map((message) =>
        message.id === messageId ? { ...message, ...changes } : message,
      ),
    );
  }

  #replace(conversationId: string, messages: Messages): void {
    this.#store(this.#queues, conversationId, messages);
    this.#changed.emit(conversationId);
  }

  #store(map: Map<string, Messages>, conversationId: string, messages: Messages): void {
    if (messages.length > 0) map.set(conversationId, messages);
    else map.delete(conversationId);
  }

  #validReceipts(conversationId: string): Messages {
    const now = Date.now();
    return (this.#receipts.get(conversationId) ?? EMPTY).filter(
      ({ createdAt }) => now - createdAt <= RECEIPT_LIFETIME_MS,
    );
  }
}

export const queuedChatMessages = new QueuedChatMessageStore();

conversationDeleted.on((conversationId) => queuedChatMessages.forget(conversationId));
