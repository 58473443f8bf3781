import type { SessionEvent } from "../../../runtime/loop/SessionEvent.ts";

type CallEnd = Extract<SessionEvent, { type: "tool_execution_end" }>;

/**
 * Follows the calls of a turn that change what the user's later work rests on, and knows which have failed without a
 * later one doing their work: a model may say that all is done, and the user reads only that.
 */
export class UndoneCalls {
  #failed: CallEnd[] = [];

  readonly follow = (event: SessionEvent): void => {
    if (event.type !== "tool_execution_end" || !(event.reach.keeps || event.reach.teaches)) return;
    if (event.isError) this.#failed.push(event);
    else this.#failed = this.#failed.filter((failed) => !isOfOneKind(failed, event));
  };

  get ids(): string[] | undefined {
    return this.#failed.length > 0 ? this.#failed.map(({ toolCallId }) => toolCallId) : undefined;
  }
}

/** What one tool refuses, another may do: there are two ways into the knowledge base. */
function isOfOneKind(one: CallEnd, other: CallEnd): boolean {
  const { teaches } = one.reach;
  return one.toolName === other.toolName || (!!teaches && teaches.kind === other.reach.teaches?.kind);
}
