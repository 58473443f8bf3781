import { pageStorage } from "../../conversations/storage/pageStorage.ts";
import type { ReplyHandle } from "../outbound/replyDelivery.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";

const STORAGE_KEY = "tavo-im-owed-answers";

/**
 * The chats that wait for an answer. They are stored, so that after a crash the next page can tell them that no answer
 * will come.
 */
class OwedAnswers {
  readonly #handles = new Map<NormalizedIMMessage, ReplyHandle>();

  add(message: NormalizedIMMessage, { replyContext, ...handle }: ReplyHandle): void {
    // `sessionWebhook` and `contextToken` are not stored: like a password, they let whoever has them write into the
    // chat.
    const { sessionWebhook: _, extra: { contextToken: __, ...extra } = {}, ...context } = replyContext;
    this.#handles.set(message, { ...handle, replyContext: { ...context, extra } });
    this.#store();
  }

  settle(message: NormalizedIMMessage): void {
    if (this.#handles.delete(message)) this.#store();
  }

  /**
   * The chats that still waited for an answer when the previous page ended. Call it before the first `add`, which
   * overwrites the stored list.
   */
  takeLeft(): ReplyHandle[] {
    const text = pageStorage.getItem(STORAGE_KEY);
    pageStorage.removeItem(STORAGE_KEY);
    const handles: ReplyHandle[] = text ? JSON.parse(text) : [];
    const chatOf = ({ channelId, replyContext: { chatId, threadId, extra } }: ReplyHandle) =>
      JSON.stringify([channelId, chatId, threadId, extra?.senderId]);
    return [...new Map(handles.map((handle) => [chatOf(handle), handle])).values()];
  }

  #store(): void {
    if (this.#handles.size === 0) pageStorage.removeItem(STORAGE_KEY);
    else pageStorage.setItem(STORAGE_KEY, JSON.stringify([...this.#handles.values()]));
  }
}

export const owedAnswers = new OwedAnswers();
