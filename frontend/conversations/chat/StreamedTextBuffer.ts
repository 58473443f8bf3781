import type { TimelineTextType } from "../messages/timeline.ts";

interface StreamedText {
  conversationId: string;
  messageId: string;
  type: TimelineTextType;
  text: string;
}

/** Text of running answers that has not reached the store yet: one piece for each message. */
export class StreamedTextBuffer {
  #pieces: StreamedText[] = [];

  /** The message's waiting text is of another type and must be applied before more can be added. */
  holdsOtherType(conversationId: string, messageId: string, type: TimelineTextType): boolean {
    const piece = this.#find(conversationId, messageId);
    return piece !== undefined && piece.type !== type;
  }

  add(addition: StreamedText): void {
    const piece = this.#find(addition.conversationId, addition.messageId);
    if (piece) piece.text += addition.text;
    else this.#pieces.push({ ...addition });
  }

  /** Takes out the text that waits for one message, for one conversation, or all of it. */
  take(conversationId?: string, messageId?: string): StreamedText[] {
    const isTaken = (piece: StreamedText) =>
      (conversationId === undefined || piece.conversationId === conversationId) &&
      (messageId === undefined || piece.messageId === messageId);
    const taken = this.#pieces.filter(isTaken);
    if (taken.length > 0) this.#pieces = this.#pieces.filter((piece) => !isTaken(piece));
    return taken;
  }

  #find(conversationId: string, messageId: string): StreamedText | undefined {
    return this.#pieces.find(
      (piece) => piece.conversationId === conversationId && piece.messageId === messageId,
    );
  }
}
