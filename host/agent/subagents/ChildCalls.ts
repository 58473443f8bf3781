import type { ToolCallEnd } from "../../../runtime/loop/SessionEvent.ts";

type Listener = (call: ToolCallEnd, agent: string) => void;

/** Passes subagents' tool calls on to their conversation's run. Calls made between two runs go to the next one. */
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
