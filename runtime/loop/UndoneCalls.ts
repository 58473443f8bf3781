import { basename } from "node:path";
import { documentOfScript, runsScript } from "../../shared/documentOfScript.ts";
import type { SessionEvent } from "./SessionEvent.ts";

type CallEnd = Extract<SessionEvent, { type: "tool_execution_end" }>;

/**
 * Follows the calls of a turn that change files or what the user's later work rests on, and knows which have failed
 * without another one doing their work: a model may say that all is done, and that is all that is read.
 */
export class UndoneCalls {
  #failed: CallEnd[] = [];
  readonly #done = new Set<string>();
  readonly #withMessages: boolean;

  /** In the user's own chat each mail and message has a card that says whether it has left. */
  constructor({ withMessages = false } = {}) {
    this.#withMessages = withMessages;
  }

  readonly follow = (event: SessionEvent): void => {
    if (event.type !== "tool_execution_end") return;
    const call = JSON.stringify([event.toolName, event.args]);
    const counts = keeps(event) || fileOf(event) || (this.#withMessages && recipientsOf(event));
    if (!event.isError) {
      this.#done.add(call);
      this.#failed = this.#failed.filter((failed) => !doesWorkOf(event, failed));
    } else if (counts && !this.#done.has(call)) this.#failed.push(event);
  };

  get ids(): string[] | undefined {
    return this.#failed.length > 0 ? this.#failed.map(({ toolCallId }) => toolCallId) : undefined;
  }

  /** A line for each: the tool, and what it was to reach. */
  get lines(): string[] {
    return this.#failed.map((call) =>
      [call.toolName, recipientsOf(call) || fileOf(call) || call.reach.teaches?.text.slice(0, LONGEST_TEXT)]
        .filter(Boolean)
        .join(": "),
    );
  }
}

const LONGEST_TEXT = 100;

const keeps = ({ reach }: CallEnd): boolean => !!(reach.keeps || reach.teaches);

function fileOf({ reach: { writes = [], runs = [] } }: CallEnd): string | undefined {
  return writes[0] ? basename(writes[0]) : documentOfScript(runs.join("\n"));
}

const recipientsOf = ({ reach: { sends = [], posts } }: CallEnd): string =>
  sends.flatMap(({ recipients }) => recipients).join(", ") || (posts?.text.slice(0, LONGEST_TEXT) ?? "");

/** What one tool refuses, another may do: a script, a file of another name, the second way into the knowledge base. */
function doesWorkOf(later: CallEnd, failed: CallEnd): boolean {
  const recipients = recipientsOf(failed);
  if (recipients) return recipientsOf(later) === recipients;
  const file = fileOf(failed);
  if (file) {
    const command = later.reach.runs?.join("\n") ?? "";
    const isNew = !!Object(later.result.details).isNew;
    return runsScript(command) || command.includes(file) || fileOf(later) === file || isNew;
  }
  const { teaches } = failed.reach;
  const isOfOneKind = !!teaches && teaches.kind === later.reach.teaches?.kind;
  return keeps(later) && (later.toolName === failed.toolName || isOfOneKind);
}
