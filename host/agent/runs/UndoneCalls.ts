import { basename } from "node:path";
import type { SessionEvent } from "../../../runtime/loop/SessionEvent.ts";
import { documentOfScript } from "../../../shared/documentOfScript.ts";

type CallEnd = Extract<SessionEvent, { type: "tool_execution_end" }>;

/**
 * Follows the calls of a turn that change files or what the user's later work rests on, and knows which have failed
 * without another one doing their work: a model may say that all is done, and the user reads only that.
 */
export class UndoneCalls {
  #failed: CallEnd[] = [];
  readonly #done = new Set<string>();
  #last: CallEnd | undefined;

  readonly follow = (event: SessionEvent): void => {
    if (event.type !== "tool_execution_end") return;
    this.#last = event;
    const call = JSON.stringify([event.toolName, event.args]);
    if (!event.isError) {
      this.#done.add(call);
      this.#failed = this.#failed.filter((failed) => !doesWorkOf(event, failed));
    } else if ((keeps(event) || fileOf(event)) && !this.#done.has(call)) this.#failed.push(event);
  };

  get ids(): string[] | undefined {
    // After a script that has failed, others may have done its work.
    const undone = this.#last && isFailedScript(this.#last) ? [...this.#failed, this.#last] : this.#failed;
    return undone.length > 0 ? undone.map(({ toolCallId }) => toolCallId) : undefined;
  }
}

const isFailedScript = ({ isError, reach }: CallEnd): boolean =>
  isError && (reach.runs ?? []).some((command) => documentOfScript(command));

const keeps = ({ reach }: CallEnd): boolean => !!(reach.keeps || reach.teaches);

const fileOf = ({ reach }: CallEnd): string | undefined => reach.writes?.[0] && basename(reach.writes[0]);

/** What one tool refuses, another may do: a script, a file of another name, the second way into the knowledge base. */
function doesWorkOf(later: CallEnd, failed: CallEnd): boolean {
  const file = fileOf(failed);
  if (file) return !!later.reach.runs || fileOf(later) === file || !!Object(later.result.details).isNew;
  const { teaches } = failed.reach;
  const isOfOneKind = !!teaches && teaches.kind === later.reach.teaches?.kind;
  return keeps(later) && (later.toolName === failed.toolName || isOfOneKind);
}
