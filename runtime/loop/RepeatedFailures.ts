import { hash } from "node:crypto";
import type { SessionEvent } from "./SessionEvent.ts";

type CallEnd = Extract<SessionEvent, { type: "tool_execution_end" }>;

/** In answers of the model: one may hold many calls that fail for one reason, and it has not read of any. */
const MOST_OF_ONE_CALL = 5;
const MOST_IN_A_ROW = 25;
const LAST_WARNINGS = 3;

/** Whoever waits for something outside has a command wait between two looks. */
const PAUSE_MS = 5_000;
const MOST_LOOKS = 100;

interface Tries {
  /** The last answer that counts. */
  answer: number;
  hasty: number;
  all: number;
}

/** Follows one turn and notices when the model does over and over what fails, while nothing changes meanwhile. */
export class RepeatedFailures {
  #answer = 0;
  #callStart = 0;
  /** A command has taken its time since the last failure. */
  #hasPaused = false;
  #calls = new Map<string, Tries>();
  #inARow: Tries = { answer: 0, hasty: 0, all: 0 };
  #successes = new Set<string>();
  #warning: string | undefined;

  follow(event: SessionEvent): void {
    if (event.type === "message_start") {
      if (event.message.role === "assistant") this.#answer++;
    } else if (event.type === "tool_execution_start") {
      this.#callStart = performance.now();
    } else if (event.type === "tool_execution_end") {
      const { reach, hasRun, isError } = event;
      const isCommand = hasRun && reach.runs !== undefined;
      if (isCommand && performance.now() - this.#callStart >= PAUSE_MS) this.#hasPaused = true;
      this.#warning = undefined;
      if (isError) this.#noteFailure(event);
      else this.#noteSuccess(event);
    }
  }

  /** What the model reads behind the result of the call that has just ended. */
  get warning(): string | undefined {
    return this.#warning;
  }

  get areEndless(): boolean {
    const isTooMuch = ({ hasty, all }: Tries, most: number) => hasty >= most || all >= MOST_LOOKS;
    return (
      isTooMuch(this.#inARow, MOST_IN_A_ROW) ||
      [...this.#calls.values()].some((tries) => isTooMuch(tries, MOST_OF_ONE_CALL))
    );
  }

  /** Something has changed, so that what failed before may work. */
  forget(): void {
    this.#calls.clear();
    this.#inARow = { answer: 0, hasty: 0, all: 0 };
  }

  #noteFailure(event: CallEnd): void {
    const call = callOf(event);
    const tries = this.#calls.get(call) ?? { answer: 0, hasty: 0, all: 0 };
    this.#calls.set(call, tries);
    for (const each of [tries, this.#inARow]) {
      if (each.answer === this.#answer) continue;
      each.answer = this.#answer;
      each.all++;
      if (!this.#hasPaused) each.hasty++;
    }
    this.#hasPaused = false;
    if (tries.hasty > MOST_OF_ONE_CALL - LAST_WARNINGS)
      this.#warn(`This call has failed ${tries.hasty} times`);
    else if (this.#inARow.hasty > MOST_IN_A_ROW - LAST_WARNINGS)
      this.#warn("One call after the other has failed");
  }

  #warn(what: string): void {
    this.#warning = `[${what}, and nothing has changed meanwhile. Go another way; if there is none, end here and tell the user what is not done, and why]`;
  }

  /** What has worked in the same way before is no change. */
  #noteSuccess(event: CallEnd): void {
    if (this.#inARow.all === 0) return;
    const outcome = hash("sha256", `${callOf(event)}${JSON.stringify(event.result.content)}`);
    if (this.#successes.has(outcome)) return;
    this.forget();
    this.#successes.add(outcome);
  }
}

function callOf({ toolName, args }: CallEnd): string {
  return `${toolName} ${JSON.stringify(args)}`;
}
