import { Signal } from "../../../../shared/Signal.ts";
import { conversationDeleted } from "../../../conversations/chat/conversationActions.ts";
import { type ChatInputDraft, EMPTY_DRAFT, hasContent, joinDrafts } from "./ChatInputDraft.ts";

/**
 * The unsent input of every composer, in memory; `keptDrafts.ts` saves it for the program's next start. Composers show
 * what is stored here and keep no copy. So a message that could not be sent reappears wherever the user is by then.
 */
class ChatInputDraftRepository {
  readonly #drafts = new Map<string, ChatInputDraft>();
  /** Messages that have left their composer and are not in their conversation yet. */
  readonly #outgoing = new Map<string, ChatInputDraft>();
  /** Emits the key of a draft that has been changed or deleted. */
  readonly changed = new Signal<string>();

  /** The key of a conversation's draft. With null, that of the welcome page. */
  keyFor(conversationId: string | null): string {
    return conversationId === null ? "welcome" : `conversation:${conversationId}`;
  }

  read(key: string): ChatInputDraft {
    return this.#drafts.get(key) ?? EMPTY_DRAFT;
  }

  hasAnyContent(): boolean {
    return [...this.#drafts.values()].some(hasContent);
  }

  readOutgoing(key: string): ChatInputDraft | undefined {
    return this.#outgoing.get(key);
  }

  keys(): string[] {
    return [...new Set([...this.#outgoing.keys(), ...this.#drafts.keys()])];
  }

  change(key: string, changes: Partial<ChatInputDraft>): void {
    this.#save(key, { ...this.read(key), ...changes });
  }

  /** Puts a draft in front of what the composer holds. */
  putBack(key: string, draft: ChatInputDraft): void {
    this.#save(key, joinDrafts(draft, this.read(key)));
  }

  delete(key: string): void {
    if (this.#drafts.delete(key)) this.changed.emit(key);
  }

  /**
   * Keeps a message while it is being sent. `leaveOutgoing` drops it, once the conversation or the queue holds the
   * message, or it is put back into the composer.
   */
  enterOutgoing(key: string, draft: ChatInputDraft): void {
    this.#outgoing.set(key, draft);
    this.changed.emit(key);
  }

  leaveOutgoing(key: string): void {
    if (this.#outgoing.delete(key)) this.changed.emit(key);
  }

  subscribe(key: string, listener: () => void): () => void {
    return this.changed.on((changed) => {
      if (changed === key) listener();
    });
  }

  #save(key: string, draft: ChatInputDraft): void {
    this.#drafts.set(key, draft);
    this.changed.emit(key);
  }
}

export const chatInputDraftRepository = new ChatInputDraftRepository();

conversationDeleted.on((id) => {
  const key = chatInputDraftRepository.keyFor(id);
  chatInputDraftRepository.leaveOutgoing(key);
  chatInputDraftRepository.delete(key);
});
