import { plainName } from "../../shared/fileNames.ts";
import { absolutePath } from "../tools/paths.ts";
import type { SessionEvent, ToolCallEnd } from "./SessionEvent.ts";

/**
 * Finds the failed calls of a turn that should have changed a file or a record, or reached somebody, and that no later call
 * has made good. The user reads them below the answer, since the model may say that all is done.
 */
export class UndoneCalls {
  readonly #folder: string;
  /** The failed calls, each with those of its targets that no later call has reached yet. */
  readonly #owed = new Map<ToolCallEnd, string[]>();
  readonly #done = new Set<string>();

  /** Relative paths in the tool calls begin in `folder`. */
  constructor(folder: string) {
    this.#folder = folder;
  }

  readonly follow = (event: SessionEvent): void => {
    if (event.type !== "tool_execution_end") return;
    const targets = this.#targetsOf(event);
    const call = JSON.stringify([event.toolName, event.args]);
    if (event.isError) {
      // If the same call has worked before, a failure does not matter: an edit made twice no longer finds its text.
      if (targets.length > 0 && !this.#done.has(call)) this.#owed.set(event, targets);
      return;
    }
    this.#done.add(call);
    const reached = [event.toolName, ...targets];
    for (const [failed, owed] of this.#owed) {
      const left = owed.filter((target) => !reached.includes(target));
      if (left.length > 0) this.#owed.set(failed, left);
      else this.#owed.delete(failed);
    }
  };

  get ids(): string[] | undefined {
    return this.#owed.size > 0 ? [...this.#owed.keys()].map(({ toolCallId }) => toolCallId) : undefined;
  }

  /** One line for each failed call: the tool, and what it should have changed or reached. */
  get lines(): string[] {
    const lines = [...this.#owed].map(([{ toolName }, owed]) => {
      const named = owed.filter((target) => target !== toolName).join(", ");
      return named ? `${toolName}: ${named}` : toolName;
    });
    return [...new Set(lines)];
  }

  /** What a call changes or reaches: files, recipients and records. If it names none, the name of its tool. */
  #targetsOf({ toolName, reach }: ToolCallEnd): string[] {
    const { writes = [], sends = [], posts, keeps } = reach;
    const recipients = sends.flatMap((mail) => mail.recipients).join("\n");
    const named = [
      // The call may have failed because it wrote "-" for the dash in a file's name.
      ...writes.map((path) => plainName(absolutePath(this.#folder, path))),
      ...(recipients.toLowerCase().match(/[^\s<>,;]+@[^\s<>,;]+/g) ?? []),
      ...[keeps ?? []].flat().filter(Boolean),
    ];
    return named.length === 0 && (posts || recipients || keeps !== undefined) ? [toolName] : named;
  }
}
