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

/** A launching call with its rows. */
interface Launch {
  callId: string;
  runs: SubagentRun[];
}

/** Keeps the rows of the children that one turn launches, and knows the conversation's runs in the background. */
export class SubagentRunTracker {
  readonly activeAsyncRunIds = new Set<string>();
  readonly #emit: (callId: string, runs: SubagentRun[]) => void;
  /** By the id of the call, while it runs. */
  readonly #launches = new Map<string, Launch>();
  /** By the id of the run: a wait shows in the rows of the call that has launched it. */
  readonly #asyncSubagentOwners = new Map<string, Launch>();

  constructor(emit: (callId: string, runs: SubagentRun[]) => void) {
    this.#emit = emit;
  }

  /** What the events of a call say of it when it launches children. */
  delegationOf(event: ToolEvent): { kind?: "delegate"; agentName?: string } {
    const agentName = firstSubagentName(rowsAtLaunch(event));
    return agentName ? { kind: "delegate", agentName } : {};
  }

  /** After the client has heard of the call's start or end. */
  handle(event: ToolEvent): void {
    if (event.type === "tool_execution_start") this.#start(event);
    else if (event.type === "tool_execution_end") this.#end(event);
    else {
      const launch = this.#launchOf(event);
      if (launch) this.#show(launch, projectSubagentRuns(launch.runs, event.partialResult.details));
    }
  }

  /** Finds the runs that earlier turns have left at work. */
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

/** A stop tells of a run's end as a wait does. */
function completionsIn(toolName: string, details: unknown): Record<string, unknown>[] {
  const isOurs = toolName === SUBAGENT_TOOL || toolName === SUBAGENT_WAIT_TOOL;
  return isOurs ? recordsIn(recordOf(details).completions) : [];
}
