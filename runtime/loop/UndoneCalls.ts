import { basename, extname } from "node:path";
import { documentOfScript, runsScript } from "../../shared/documentOfScript.ts";
import { filesChangedBy } from "../tools/filesChangedBy.ts";
import type { SessionEvent, ToolCallEnd } from "./SessionEvent.ts";

/**
 * Follows the calls of a turn that change files or what the user's later work rests on, and knows which have failed
 * without another one doing their work: a model may say that all is done, and that is all that is read.
 */
export class UndoneCalls {
  #failed: ToolCallEnd[] = [];
  readonly #done = new Set<string>();
  /** To whom a mail has left since the last one to them that has not. */
  readonly #reached = new Set<string>();
  readonly #withMails: boolean;

  /** In the user's own chat each mail has a card that says whether it has left. */
  constructor({ withMails = false } = {}) {
    this.#withMails = withMails;
  }

  readonly follow = (event: SessionEvent): void => {
    if (event.type !== "tool_execution_end") return;
    const call = JSON.stringify([event.toolName, event.args]);
    const isOwed = this.#withMails && isMail(event) && !event.reach.isServed?.();
    const recipients = recipientsOf(event);
    if (!event.isError) {
      this.#done.add(call);
      for (const one of recipients) this.#reached.add(one);
      this.#failed = this.#failed.filter((failed) => !this.#doesWorkOf(event, failed));
    } else if ((isOwed || keeps(event) || fileOf(event)) && !this.#done.has(call)) {
      for (const one of recipients) this.#reached.delete(one);
      this.#failed.push(event);
    }
  };

  get ids(): string[] | undefined {
    return this.#failed.length > 0 ? this.#failed.map(({ toolCallId }) => toolCallId) : undefined;
  }

  /** A line for each: the tool, and what it was to reach. */
  get lines(): string[] {
    const lines = this.#failed.map((call) => {
      const text = call.reach.teaches?.text.slice(0, LONGEST_TEXT);
      return [call.toolName, this.#owedBy(call).join(", ") || fileOf(call) || text]
        .filter(Boolean)
        .join(": ");
    });
    return [...new Set(lines)];
  }

  /** A mail to several may leave as one to each. */
  #owedBy(failed: ToolCallEnd): string[] {
    return recipientsOf(failed).filter((one) => !this.#reached.has(one));
  }

  /** What one tool refuses, another may do: a script, a file of another name, the second way into the knowledge base. */
  #doesWorkOf(later: ToolCallEnd, failed: ToolCallEnd): boolean {
    if (recipientsOf(failed).length > 0) return this.#owedBy(failed).length === 0;
    const file = fileOf(failed);
    if (file) {
      const command = later.reach.runs?.join("\n") ?? "";
      if (command.includes(file) || fileOf(later) === file) return true;
      // What was refused has not happened in another file either.
      return !failed.isRefused && (runsScript(command) || !!Object(later.result.details).isNew);
    }
    const { teaches } = failed.reach;
    const isOfOneKind = !!teaches && teaches.kind === later.reach.teaches?.kind;
    return (keeps(later) || isMail(later)) && (later.toolName === failed.toolName || isOfOneKind);
  }
}

const LONGEST_TEXT = 100;

const keeps = ({ reach }: ToolCallEnd): boolean => !!(reach.keeps || reach.teaches);

function fileOf({ reach: { writes = [], runs = [] }, isRefused }: ToolCallEnd): string | undefined {
  if (writes[0]) return basename(writes[0]);
  const command = runs.join("\n");
  // One that has run and failed may only have found nothing.
  const changed = isRefused ? filesChangedBy(command).find(extname) : undefined;
  return documentOfScript(command) ?? (changed && basename(changed));
}

const isMail = ({ reach: { sends = [] } }: ToolCallEnd): boolean => sends.length > 0;

/** None for a bare name, which the next try may write as an address. */
function recipientsOf({ reach: { sends = [] } }: ToolCallEnd): string[] {
  const named = sends.flatMap(({ recipients }) => recipients).join("\n");
  return named.toLowerCase().match(/[^\s<>,;]+@[^\s<>,;]+/g) ?? [];
}
