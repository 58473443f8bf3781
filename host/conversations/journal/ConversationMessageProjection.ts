import type { ChatMessage, ConversationJournalEvent, MessagePage } from "../../../shared/conversation.ts";

const DEFAULT_TURNS = 24;
const MAX_TURNS = 100;

/** A conversation's messages in order, as its events have left them. */
export class ConversationMessageProjection {
  readonly #messages: ChatMessage[] = [];
  readonly #positions = new Map<string, number>();

  apply(event: ConversationJournalEvent): void {
    if (event.type === "message.upsert") this.upsert(event.message);
    else if (event.type === "message.delete") this.delete(event.messageId);
    else this.truncate(event.fromId);
  }

  /**
   * Adds a message, or replaces the one with the same id in its place. Callers must not change the object afterwards:
   * it is not copied.
   */
  upsert(message: ChatMessage): void {
    if (message.id === "") return;
    const position = this.#positions.get(message.id) ?? this.#messages.length;
    this.#messages[position] = message;
    this.#positions.set(message.id, position);
  }

  delete(messageId: string): void {
    const position = this.#positions.get(messageId);
    if (position === undefined) return;
    this.#messages.splice(position, 1);
    this.#positions.delete(messageId);
    for (let later = position; later < this.#messages.length; later++) {
      this.#positions.set((this.#messages[later] as ChatMessage).id, later);
    }
  }

  /** Removes the message and every later one. */
  truncate(messageId: string): void {
    const position = this.#positions.get(messageId);
    if (position === undefined) return;
    for (const { id } of this.#messages.splice(position)) this.#positions.delete(id);
  }

  snapshot(): ChatMessage[] {
    return copyOf(this.#messages);
  }

  /** The list itself, not a copy: callers must read it at once and never change it. */
  get all(): readonly ChatMessage[] {
    return this.#messages;
  }

  /** The last `maxTurns` runs before `beforeOffset`. Adjacent messages with the same loop id are one run. */
  page(
    beforeOffset = this.#messages.length,
    maxTurns = DEFAULT_TURNS,
  ): Pick<MessagePage, "messages" | "beforeOffset" | "hasMore"> {
    const end = clamp(beforeOffset, 0, this.#messages.length);
    if (end === 0) return { messages: [], beforeOffset: null, hasMore: false };
    let turnsLeft = clamp(maxTurns, 1, MAX_TURNS);
    let start = end;
    let turn: string | undefined;
    while (start > 0) {
      const previous = turnOf(this.#messages[start - 1] as ChatMessage);
      if (previous !== turn && turnsLeft-- === 0) break;
      turn = previous;
      start--;
    }
    return { messages: copyOf(this.#messages.slice(start, end)), beforeOffset: start, hasMore: start > 0 };
  }
}

function turnOf({ loopId, id }: ChatMessage): string {
  return typeof loopId === "string" && loopId !== "" ? `loop:${loopId}` : `message:${id}`;
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(Math.max(Math.trunc(value), least), most);
}

/** Messages are plain JSON, and for that this is three times as fast as `structuredClone`. */
function copyOf(messages: ChatMessage[]): ChatMessage[] {
  return JSON.parse(JSON.stringify(messages));
}
