import { hash } from "node:crypto";
import type { SessionEvent } from "./SessionEvent.ts";

type CallEnd = Extract<SessionEvent, { type: "tool_execution_end" }>;

/** Counted in answers, not in calls: one answer may hold ten calls that fail for the same reason. */
const MOST_FAILURES_OF_A_CALL = 5;
const MOST_WITHOUT_NEWS = 25;
const LAST_WARNINGS = 3;

/** Whoever waits for a download looks again and again, with pauses: a command that sleeps, or a tool that takes long. */
const PAUSE = /\b(?:sleep|wait)\b/i;
const PAUSE_MS = 5_000;
const MOST_LOOKS = 100;

class Tries {
  hasty = 0;
  #all = 0;
  #answer = 0;

  add(answer: number, isHasty: boolean): void {
    if (answer === this.#answer) return;
    this.#answer = answer;
    this.#all++;
    if (isHasty) this.hasty++;
  }

  areTooMany(most: number): boolean {
    return this.hasty >= most || this.#all >= MOST_LOOKS;
  }
}

/** Follows one turn and notices when the model repeats itself and nothing new comes of it. */
export class Standstill {
  #answer = 0;
  #callStart = 0;
  #hasPaused = false;
  /** By call. */
  readonly #failures = new Map<string, Tries>();
  #withoutNews = new Tries();
  readonly #successes = new Set<string>();
  #warning: string | undefined;

  follow(event: SessionEvent): void {
    if (event.type === "message_start") {
      if (event.message.role === "assistant") this.#answer++;
    } else if (event.type === "tool_execution_start") {
      this.#callStart = performance.now();
    } else if (event.type === "tool_execution_end") {
      const { reach, hasRun, isError } = event;
      const isCommandPause = hasRun && reach.runs?.some((command) => PAUSE.test(command));
      if (isCommandPause || (!isError && performance.now() - this.#callStart >= PAUSE_MS))
        this.#hasPaused = true;
      this.#warning = undefined;
      if (isError || !this.#isNew(event)) this.#note(event);
      else this.end();
    }
  }

  /** What the model reads behind the result of the call that has just ended. */
  get warning(): string | undefined {
    return this.#warning;
  }

  get isFinal(): boolean {
    const failures = [...this.#failures.values()];
    return (
      this.#withoutNews.areTooMany(MOST_WITHOUT_NEWS) ||
      failures.some((tries) => tries.areTooMany(MOST_FAILURES_OF_A_CALL))
    );
  }

  /** Something has changed, so that what failed before may work. */
  end(): void {
    this.#failures.clear();
    this.#withoutNews = new Tries();
  }

  #note(event: CallEnd): void {
    const isHasty = !this.#hasPaused;
    this.#hasPaused = false;
    this.#withoutNews.add(this.#answer, isHasty);
    const failures = this.#failures.get(callOf(event)) ?? new Tries();
    if (event.isError) {
      this.#failures.set(callOf(event), failures);
      failures.add(this.#answer, isHasty);
    }
    if (failures.hasty > MOST_FAILURES_OF_A_CALL - LAST_WARNINGS)
      this.#warn(`This call has failed ${failures.hasty} times`);
    else if (this.#withoutNews.hasty > MOST_WITHOUT_NEWS - LAST_WARNINGS)
      this.#warn("Nothing new has come of your last calls");
  }

  #warn(what: string): void {
    this.#warning = `[${what}, and nothing has changed meanwhile. Wait before the next try, or go another way; if there is none, end here and tell the user what is not done, and why]`;
  }

  #isNew(event: CallEnd): boolean {
    const outcome = hash("sha256", `${callOf(event)}${JSON.stringify(event.result.content)}`);
    const isNew = !this.#successes.has(outcome);
    this.#successes.add(outcome);
    return isNew;
  }
}

function callOf({ toolName, args }: CallEnd): string {
  return `${toolName} ${JSON.stringify(args)}`;
}
