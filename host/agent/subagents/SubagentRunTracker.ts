import {
  SUBAGENT_TOOL,
  SUBAGENT_WAIT_TOOL,
} from "../../../runtime/extensions/subagents/createSubagentExtension.ts";
import type { SessionEvent } from "../../../runtime/loop/SessionEvent.ts";
import type { Message } from "../../../runtime/models/types.ts";
import { givenText, recordOf, recordsIn } from "../../../shared/looseValues.ts";
import type { SubagentRun } from "../../../shared/run.ts";
import {
  applyCompletionToRuns,
  firstSubagentName,
  isAsynchronousSubagentLaunch,
  isSubagentLaunch,
  projectSubagentRuns,
  startSubagentRuns,
} from "./subagentRuns.ts";

type ToolEvent = Extract<SessionEvent, { toolCallId: string }>;

/** A tool call that has started subagents, with the rows that the chat shows for them. */
interface Launch {
  callId: string;
  runs: SubagentRun[];
}

/**
 * Keeps the rows that the chat shows for the subagents of a turn. It also knows which of the conversation's subagents
 * work in the background.
 */
export class SubagentRunTracker {
  readonly activeAsyncRunIds = new Set<string>();
  readonly #emit: (callId: string, runs: SubagentRun[]) => void;
  /** The keys are ids of tool calls that are still running. */
  readonly #launches = new Map<string, Launch>();
  /**
   * The keys are ids of background runs. If a later call waits for such a run, its progress is shown in the rows of the
   * call that has started it.
   */
  readonly #asyncSubagentOwners = new Map<string, Launch>();

  constructor(emit: (callId: string, runs: SubagentRun[]) => void) {
    this.#emit = emit;
  }

  /** What is added to the events of a tool call if it starts subagents. */
  delegationOf(event: ToolEvent): { kind?: "delegate"; agentName?: string } {
    const agentName = firstSubagentName(rowsAtLaunch(event));
    return agentName ? { kind: "delegate", agentName } : {};
  }

  /** To be called once the client knows of the tool call, since the rows that this sends belong to it. */
  handle(event: ToolEvent): void {
    if (event.type === "tool_execution_start") this.#start(event);
    else if (event.type === "tool_execution_end") this.#end(event);
    else {
      const launch = this.#launchOf(event);
      if (launch) this.#show(launch, projectSubagentRuns(launch.runs, event.partialResult.details));
    }
  }

  /** Finds the background runs that earlier turns have left. */
  reconcileAsyncRunIds(messages: readonly Message[]): void {
    for (const message of messages) {
      if (message.role === "toolResult") this.#noteRunIds(message.toolName, message.details);
    }
  }

  #start(event: ToolEvent): void {
    const runs = rowsAtLaunch(event);
    if (runs.length > 0) this.#launches.set(event.toolCallId, { callId: event.toolCallId, runs });
    const launch = this.#launchOf(event);
    if (launch) this.#show(launch, launch.runs);
  }

  #end(event: Extract<ToolEvent, { type: "tool_execution_end" }>): void {
    const { toolCallId, toolName, args, isError } = event;
    const { details } = event.result;
    const launch = this.#launches.get(toolCallId);
    this.#launches.delete(toolCallId);
    if (launch) {
      const asynchronous = isAsynchronousSubagentLaunch(args);
      this.#show(launch, projectSubagentRuns(launch.runs, details, { final: true, isError, asynchronous }));
      const asyncId = givenText(recordOf(details).asyncId);
      if (asyncId) this.#asyncSubagentOwners.set(asyncId, launch);
    }
    for (const completion of completionsIn(toolName, details)) {
      const runId = givenText(completion.runId) ?? "";
      const owner = this.#asyncSubagentOwners.get(runId);
      this.#asyncSubagentOwners.delete(runId);
      if (owner) this.#show(owner, applyCompletionToRuns(owner.runs, completion));
    }
    this.#noteRunIds(toolName, details);
  }

  #noteRunIds(toolName: string, details: unknown): void {
    const asyncId = toolName === SUBAGENT_TOOL && givenText(recordOf(details).asyncId);
    if (asyncId) this.activeAsyncRunIds.add(asyncId);
    for (const { runId } of completionsIn(toolName, details)) this.activeAsyncRunIds.delete(String(runId));
  }

  #launchOf({ toolCallId, toolName, args }: ToolEvent): Launch | undefined {
    if (toolName !== SUBAGENT_WAIT_TOOL) return this.#launches.get(toolCallId);
    return this.#asyncSubagentOwners.get(String(recordOf(args).id));
  }

  #show(launch: Launch, runs: SubagentRun[]): void {
    launch.runs = runs;
    this.#emit(launch.callId, runs);
  }
}

function rowsAtLaunch({ toolCallId, toolName, args }: ToolEvent): SubagentRun[] {
  return isSubagentLaunch(toolName, args) ? startSubagentRuns(toolCallId, args) : [];
}

/** The background runs that have ended, as reported by the result of a call that waits for them or stops them. */
function completionsIn(toolName: string, details: unknown): Record<string, unknown>[] {
  const isOurs = toolName === SUBAGENT_TOOL || toolName === SUBAGENT_WAIT_TOOL;
  return isOurs ? recordsIn(recordOf(details).completions) : [];
}
