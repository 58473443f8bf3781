import { unlessAborted } from "../../../shared/unlessAborted.ts";
import { type ToolResult, textResult } from "../../loop/Tool.ts";
import type { ChildTask, CreateChildSession } from "./ChildRun.ts";
import type { DelegatedRun } from "./DelegatedRun.ts";
import { findDefinition, type SubagentDefinition } from "./definitions.ts";
import { answersText, completionDetails, progressDetails } from "./reports.ts";
import type { RunStatus } from "./runStatus.ts";
import type { SubagentManager } from "./SubagentManager.ts";

export const MOST_CHILDREN = 8;

/** Progress is reported no more often than this, because every report is stored with the conversation. */
const PROGRESS_INTERVAL_MS = 200;

export interface SubagentOptions {
  manager: SubagentManager;
  /** All agents that this session may launch. If two have the same name, the earlier one is used. */
  definitions: readonly SubagentDefinition[];
  createSession: CreateChildSession;
}

interface TaskInput {
  agent?: string;
  task?: string;
}

export interface LaunchInput extends TaskInput {
  tasks?: TaskInput[];
  async?: boolean;
}

type Progress = (partialResult: ToolResult) => void;

/** Does the work of the tools `subagent` and `subagent_wait` for one session. */
export class SubagentTools {
  readonly #options: SubagentOptions;
  readonly #cwd: string;
  readonly #sessionFile: string;

  constructor(options: SubagentOptions, cwd: string, sessionFile: string) {
    this.#options = options;
    this.#cwd = cwd;
    this.#sessionFile = sessionFile;
  }

  async launch(input: LaunchInput, signal: AbortSignal, progress: Progress): Promise<ToolResult> {
    const { manager, createSession } = this.#options;
    const tasks = this.#tasksOf(input);
    const run = manager.launch({ tasks, createSession, cwd: this.#cwd, sessionFile: this.#sessionFile });
    const stop = () => void run.stop();
    signal.addEventListener("abort", stop);
    try {
      if (input.async) {
        await run.saved();
        signal.throwIfAborted();
        const text = `Started in the background as run ${run.id}. Call subagent_wait with this id for the answers.`;
        return textResult(text, { asyncId: run.id, asyncDir: run.folder });
      }
      await follow(run, run.ended, progress);
      return await this.#answers(run.status, progressDetails(run));
    } finally {
      signal.removeEventListener("abort", stop);
    }
  }

  async wait(id: string, signal: AbortSignal, progress: Progress): Promise<ToolResult> {
    const run = this.#options.manager.working(this.#sessionFile, id);
    if (run) await follow(run, unlessAborted(signal, run.ended), progress);
    const status = run?.status ?? (await this.#ended(id));
    return this.#answers(status, completionDetails(status));
  }

  /** Aborts the subagents before its first `await`, so they are stopping even if the caller does not wait. */
  async stop(id: string): Promise<ToolResult> {
    const run = this.#options.manager.working(this.#sessionFile, id);
    await run?.stop();
    const status = run?.status ?? (await this.#ended(id));
    const text = run ? `Run ${id} has been stopped.` : `Run ${id} had ended already (${status.state}).`;
    return textResult(text, completionDetails(status));
  }

  async #ended(id: string): Promise<RunStatus> {
    const status = await this.#options.manager.stored(this.#sessionFile, id);
    if (!status) throw new Error(`There is no subagent run with the id "${id}".`);
    if (status.state === "running") throw new Error(`Run ${id} is at work in another process.`);
    return status;
  }

  async #answers(status: RunStatus, details: object): Promise<ToolResult> {
    const { steps, uncountedUsage } = status;
    const text = await answersText(status);
    // If this write fails, the model still gets the answers. They matter more than an exact count of tokens.
    await this.#options.manager.markCounted(status).catch((error) => {
      console.warn("[subagents] Could not note that a run's tokens are counted:", error);
    });
    return {
      ...textResult(text, details),
      isError: steps.every((step) => step.status !== "completed"),
      hasActed: steps.some((step) => step.hasActed),
      ...(uncountedUsage && { usage: uncountedUsage, model: steps.find(({ model }) => model)?.model }),
    };
  }

  /** Checks all tasks before any subagent is launched, so that one bad task leaves nothing running. */
  #tasksOf({ agent, task, tasks: listed = [] }: LaunchInput): ChildTask[] {
    const { definitions } = this.#options;
    // Some models always fill in every parameter. An empty `tasks` then means that they want `agent` and `task`.
    const tasks = listed.length > 0 ? listed : undefined;
    if (agent !== undefined && tasks) throw new Error("Give agent and task, or tasks, but not both.");
    if (tasks && tasks.length > MOST_CHILDREN)
      throw new Error(`One call takes at most ${MOST_CHILDREN} tasks.`);
    return (tasks ?? [{ agent, task }]).map((each) => {
      const [name, text] = [each.agent?.trim(), each.task?.trim()];
      if (!name || !text) throw new Error("Each subagent needs an agent and a task.");
      const definition = findDefinition(definitions, name);
      if (definition) return { agent: name, task: text, definition };
      const known = [...new Set(definitions.map((known) => known.name))];
      throw new Error(`There is no agent named "${name}". There are: ${known.join(", ")}`);
    });
  }
}

/** Reports the progress of a run until `end` settles, and then the last change if that is still unreported. */
async function follow(run: DelegatedRun, end: Promise<void>, progress: Progress): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const tell = () => {
    timer = undefined;
    progress({ content: [], details: progressDetails(run) });
  };
  const unsubscribe = run.changed.on(() => {
    timer ??= setTimeout(tell, PROGRESS_INTERVAL_MS);
  });
  tell();
  try {
    await end;
  } finally {
    unsubscribe();
    clearTimeout(timer);
  }
  if (timer) tell();
}
