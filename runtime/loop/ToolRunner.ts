import { setTimeout as wait } from "node:timers/promises";
import type { ToolCallPart, ToolResultMessage } from "../models/types.ts";
import { acts, type Reach } from "./Reach.ts";
import type { SessionEvent } from "./SessionEvent.ts";
import { errorResult, type Tool, type ToolResult, textResult, toolResultMessage } from "./Tool.ts";
import { toolInput, WrongArguments } from "./toolInput.ts";

/** How long a stopped tool may take to end by itself before the turn goes on without it. */
const STOP_GRACE_MS = 2_000;

export const NOT_RUN = "Not run: the user stopped the work.";
const CUT = "Not run: the answer reached its length limit inside this call. Work in smaller steps.";
const ECHO =
  "Not done again: this answer has made the same call before, and its result stands above. To do it once more, call it in your next answer.";
const INTERRUPTED =
  "The user stopped the work during this call. Nobody knows how far it came: check before you repeat it.";

export interface LookedAtCall {
  toolCallId: string;
  reach: Reach;
  /** Rejects if the call cannot succeed, even with permission. */
  check(): Promise<unknown>;
}

export interface JudgedCall extends LookedAtCall {
  toolName: string;
  input: unknown;
  /** Tells what another of the model's calls would touch, without running it. */
  lookAt(call: ToolCallPart): LookedAtCall;
}

/** Faults of the model's answer because of which a call in it must not run. */
export interface CallFlaws {
  /** The answer has reached its length limit inside this call, so the call is incomplete. */
  isCut?: boolean;
  /** The same answer has made the same call before. */
  isEcho?: boolean;
}

export interface ToolRunnerOptions {
  tools: readonly Tool[];
  /**
   * Gives the reason why the call must not run, or undefined if it may. If this rejects, the call does not run either.
   */
  judge(call: JudgedCall): Promise<string | undefined>;
  emit(event: SessionEvent): void;
}

export class ToolRunner {
  readonly #options: ToolRunnerOptions;

  constructor(options: ToolRunnerOptions) {
    this.#options = options;
  }

  /** Never fails: whatever goes wrong is a result that the model reads. */
  async run(call: ToolCallPart, signal: AbortSignal, flaws: CallFlaws = {}): Promise<ToolResultMessage> {
    const { emit, tools, judge } = this.#options;
    const tool = tools.find(({ name }) => name === call.name);
    let args = call.arguments;
    let reach: Reach = {};
    let problem: unknown;
    try {
      if (!tool) throw new Error(`There is no tool named "${call.name}"`);
      args = toolInput(tool, call);
      reach = tool.reach(args);
    } catch (error) {
      problem = error;
      if (tool && error instanceof WrongArguments) reach = reachMeant(tool, error.input);
    }
    const identity = { toolCallId: call.id, toolName: call.name, args };
    emit({ type: "tool_execution_start", ...identity });
    let ended = false;
    const progress = (partialResult: ToolResult) => {
      if (!ended) emit({ type: "tool_execution_update", ...identity, partialResult });
    };
    let hasRun = false;
    const work = async () => {
      if (flaws.isCut) return errorResult(CUT);
      if (!tool || problem) throw problem;
      // Some models write the same call twice. A command that adds lines to a file, for example, would add them twice.
      if (flaws.isEcho && reach.runs) return textResult(ECHO);
      const check = async () => tool.check?.(args);
      const { lookAt } = this;
      const judged = judge({ toolCallId: call.id, toolName: tool.name, input: args, reach, lookAt, check });
      const refusal = await unlessStopped(judged, signal);
      if (refusal !== undefined) return errorResult(refusal);
      signal.throwIfAborted();
      hasRun = true;
      return unlessStopped(tool.execute(call.id, args, signal, progress), signal);
    };
    const answer = await work().catch((error) => {
      // If the tool itself has reported how it was stopped, keep its message: it knows better how far the call came.
      const isStopped = signal.aborted && isAbort(error, signal);
      return isStopped ? errorResult(hasRun ? INTERRUPTED : NOT_RUN) : failureResult(error);
    });
    ended = true;
    const result = hasRun && acts(reach) ? { ...answer, hasActed: true } : answer;
    const { isError = false } = result;
    emit({ type: "tool_execution_end", ...identity, reach, result, isError, hasRun });
    return toolResultMessage(call, result);
  }

  readonly lookAt = (call: ToolCallPart): LookedAtCall => {
    const tool = this.#options.tools.find(({ name }) => name === call.name);
    try {
      if (!tool) throw new Error(`No ${call.name}`);
      const input = toolInput(tool, call);
      return { toolCallId: call.id, reach: tool.reach(input), check: async () => tool.check?.(input) };
    } catch {
      // A call that will fail touches nothing.
      return { toolCallId: call.id, reach: {}, check: async () => {} };
    }
  };
}

/** What a call with wrong arguments should have touched. The user must learn, say, that a mail was not sent. */
function reachMeant(tool: Tool, input: Record<string, unknown>): Reach {
  try {
    return tool.reach(input);
  } catch {
    return {};
  }
}

/** A tool that does not heed the signal must not hold up the session. */
async function unlessStopped<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  const settled = new AbortController();
  const stopped = new Promise<never>((_, reject) => {
    const giveUp = () => {
      wait(STOP_GRACE_MS, undefined, { signal: settled.signal }).then(
        () => reject(signal.reason),
        () => {},
      );
    };
    if (signal.aborted) giveUp();
    else signal.addEventListener("abort", giveUp, { signal: settled.signal });
  });
  try {
    return await Promise.race([work, stopped]);
  } finally {
    settled.abort();
  }
}

function isAbort(error: unknown, signal: AbortSignal): boolean {
  return error === signal.reason || (error instanceof Error && error.name === "AbortError");
}

function failureResult(error: unknown): ToolResult {
  return errorResult(error instanceof Error ? error.message : String(error));
}
