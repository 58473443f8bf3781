import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ifText } from "../../../shared/looseValues.ts";
import type { SessionEvent } from "../../loop/SessionEvent.ts";
import { UndoneCalls } from "../../loop/UndoneCalls.ts";
import type { AssistantMessage, Usage } from "../../models/types.ts";
import type { AgentSession } from "../../sessions/AgentSession.ts";
import { SessionStore } from "../../sessions/SessionStore.ts";
import type { SubagentDefinition } from "./definitions.ts";
import type { StepStatus } from "./runStatus.ts";
import { preview, TranscriptWriter, textIn } from "./TranscriptWriter.ts";

const RECENT_TOOLS = 6;
const LONGEST_ERROR = 1200;

/**
 * Creates the session in which a subagent works. The application provides this function, because it decides on the
 * model, the tools and their permissions.
 */
export type CreateChildSession = (
  definition: SubagentDefinition,
  store: SessionStore,
) => Promise<AgentSession>;

export interface ChildTask {
  /** The agent's name or alias, as the tool call has given it. */
  agent: string;
  task: string;
  definition: SubagentDefinition;
}

interface ChildRunOptions extends ChildTask {
  cwd: string;
  /** The folder for all files of this subagent, such as its session and its answer. */
  folder: string;
  createSession: CreateChildSession;
  onProgress(): void;
}

export interface ChildProgress {
  currentTool?: string | undefined;
  currentPath?: string | undefined;
  toolCount: number;
  turnCount: number;
  recentTools: { tool: string; args: string; endMs: number }[];
}

/** The file with the answer of a subagent that has ended. */
export function answerFileOf({ transcriptPath }: StepStatus): string {
  return join(dirname(transcriptPath), "answer.md");
}

/** A subagent: works on one task in a session of its own. */
export class ChildRun {
  readonly step: StepStatus;
  readonly progress: ChildProgress = { toolCount: 0, turnCount: 0, recentTools: [] };
  readonly #options: ChildRunOptions;
  readonly #store: SessionStore;
  readonly #transcript: TranscriptWriter;

  constructor(options: ChildRunOptions) {
    const { agent, cwd, folder } = options;
    const transcriptPath = join(folder, "transcript.jsonl");
    this.#options = options;
    this.#store = SessionStore.create(cwd, folder);
    this.#transcript = new TranscriptWriter(transcriptPath);
    this.step = { agent, status: "running", transcriptPath, sessionFile: this.#store.file };
  }

  get usage(): Usage {
    return this.#store.history.usage;
  }

  /** Never rejects: `step` tells how the subagent has ended. */
  async run(signal: AbortSignal): Promise<void> {
    const startedAt = Date.now();
    this.step.startedAt = startedAt;
    let outcome: Pick<StepStatus, "status" | "error"> = { status: "completed" };
    try {
      await mkdir(this.#options.folder, { recursive: true });
      await this.#work(signal);
    } catch (failure) {
      const error = (failure instanceof Error ? failure.message : String(failure)).slice(0, LONGEST_ERROR);
      outcome = signal.aborted ? { status: "stopped" } : { status: "failed", error };
      this.#transcript.failure(outcome.error ?? "Stopped before it had finished.");
    }
    const endedAt = Date.now();
    Object.assign(this.step, outcome, { endedAt, durationMs: endedAt - startedAt });
    Object.assign(this.progress, { currentTool: undefined, currentPath: undefined });
  }

  async #work(signal: AbortSignal): Promise<void> {
    const { createSession, definition, task } = this.#options;
    signal.throwIfAborted();
    const session = await createSession(definition, this.#store);
    const stop = () => void session.abort();
    signal.addEventListener("abort", stop);
    try {
      signal.throwIfAborted();
      this.step.model = session.model.id;
      const undone = new UndoneCalls(this.#options.cwd);
      session.subscribe(undone.follow);
      session.subscribe((event) => this.#follow(event));
      await session.prompt(task, { expandTemplates: false });
      signal.throwIfAborted();
      const answer = session.messages.findLast((message) => message.role === "assistant");
      const lines = undone.lines.map((line) => `\n- ${line}`);
      const note = lines.length > 0 ? `\n\n[Not done, whatever the answer says:${lines.join("")}]` : "";
      await writeFile(answerFileOf(this.step), answerText(answer) + note);
    } finally {
      signal.removeEventListener("abort", stop);
      await session.dispose();
    }
  }

  #follow(event: SessionEvent): void {
    const { progress } = this;
    this.#transcript.record(event);
    if (event.type === "tool_execution_start") {
      progress.currentTool = event.toolName;
      progress.currentPath = ifText(Object(event.args).path);
      progress.toolCount++;
    } else if (event.type === "tool_execution_end") {
      const ended = { tool: event.toolName, args: preview(event.args), endMs: Date.now() };
      progress.recentTools = [...progress.recentTools, ended].slice(-RECENT_TOOLS);
      progress.currentTool = undefined;
      progress.currentPath = undefined;
      if (event.result.hasActed) this.step.hasActed = true;
    } else if (event.type === "message_end" && event.message.role === "assistant") progress.turnCount++;
    else return;
    this.#options.onProgress();
  }
}

function answerText(answer: AssistantMessage | undefined): string {
  if (answer?.stopReason === "error") throw new Error(answer.errorMessage || "The model has failed.");
  const text = answer ? textIn(answer).trim() : "";
  if (!text) throw new Error("The subagent ended without an answer.");
  return answer?.stopReason === "length" ? `${text}\n\n[The answer broke off at its length limit.]` : text;
}
