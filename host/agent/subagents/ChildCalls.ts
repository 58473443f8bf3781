import type { ToolCallEnd } from "../../../runtime/loop/SessionEvent.ts";

type Listener = (call: ToolCallEnd, agent: string) => void;

/** Tells a conversation's run what its children do. What they do between two runs, the next one hears. */
export class ChildCalls {
  readonly #listeners = new Map<string, Listener>();
  readonly #waiting = new Map<string, Parameters<Listener>[]>();

  tell(conversationId: string, call: ToolCallEnd, agent: string): void {
    const listener = this.#listeners.get(conversationId);
    if (listener) listener(call, agent);
    else this.#waiting.set(conversationId, [...(this.#waiting.get(conversationId) ?? []), [call, agent]]);
  }

  listen(conversationId: string, listener: Listener): () => void {
    this.#listeners.set(conversationId, listener);
    for (const waiting of this.#waiting.get(conversationId) ?? []) listener(...waiting);
    this.#waiting.delete(conversationId);
    return () => this.#listeners.delete(conversationId);
  }
}
