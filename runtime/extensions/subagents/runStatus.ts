import { existsSync } from "node:fs";
import { lstat, readdir, readFile, rm } from "node:fs/promises";
import { uptime } from "node:os";
import { dirname, join } from "node:path";
import { isRecord } from "../../../shared/isRecord.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { replaceFile } from "../../files/atomicFile.ts";
import type { Usage } from "../../models/types.ts";

export type ChildState = "running" | "completed" | "failed" | "stopped";

export interface StepStatus {
  /** The agent's name or alias, as the tool call has given it. */
  agent: string;
  status: ChildState;
  transcriptPath: string;
  sessionFile?: string | undefined;
  error?: string | undefined;
  model?: string | undefined;
  /** Whether the subagent has changed something or reached somebody, or has at least tried to. */
  hasActed?: boolean;
  startedAt?: number | undefined;
  endedAt?: number | undefined;
  durationMs?: number | undefined;
}

/**
 * The content of a run's status file. The file lies outside of the conversation's folder and can outlive it, so it must
 * hold no task and no answer.
 */
export interface RunStatus {
  runId: string;
  /** The path of the file of the session that has launched the run. */
  sessionId: string;
  state: ChildState;
  startedAt: number;
  /**
   * The process that works on the run. Another process may use the same folder, and must be able to tell whether this
   * one still lives.
   */
  pid: number;
  steps: StepStatus[];
  /** The tokens that the subagents have used. Absent once a tool result has passed them to the launching session. */
  uncountedUsage?: Usage | undefined;
}

const RUNS_FOLDER = "async-subagent-runs";
const STATUS_FILE = "status.json";
const LARGEST_STATUS = 1024 * 1024;
const RUN_ID = /^[A-Za-z0-9][\w-]{0,63}$/;

/** Undefined for an id that could lead out of `root`, such as "../x". */
export function runFolder(root: string, runId: string): string | undefined {
  return RUN_ID.test(runId) ? join(root, RUNS_FOLDER, runId) : undefined;
}

export function writeRunStatus(folder: string, status: RunStatus): Promise<void> {
  return replaceFile(join(folder, STATUS_FILE), JSON.stringify(status), 0o600);
}

/** The status of a run: "failed" if its process is gone. Undefined if the file is missing or holds no status. */
export async function readRunStatus(folder: string): Promise<RunStatus | undefined> {
  const status = await readStored(folder);
  return status && isLost(status) ? asFailed(status) : status;
}

/**
 * Marks the runs that a crash has interrupted as failed. Later, another program could get the process id of such a run,
 * which would then seem to be at work.
 */
export async function settleLostRuns(root: string): Promise<void> {
  for (const runId of await readdir(join(root, RUNS_FOLDER)).catch(() => [])) {
    const folder = join(root, RUNS_FOLDER, runId);
    const status = await readStored(folder);
    if (!status) continue;
    // The session's folder is gone, so the conversation has been deleted. Its runs go, too.
    if (!existsSync(dirname(status.sessionId))) await rm(folder, { recursive: true, force: true });
    else if (isLost(status)) await writeRunStatus(folder, asFailed(status));
  }
}

async function readStored(folder: string): Promise<RunStatus | undefined> {
  try {
    const file = join(folder, STATUS_FILE);
    const found = await lstat(file);
    if (!found.isFile() || found.size > LARGEST_STATUS) return undefined;
    const status = JSON.parse(await readFile(file, "utf8"));
    if (!isRecord(status) || typeof status.sessionId !== "string" || !status.sessionId) return undefined;
    const steps = Array.isArray(status.steps) ? status.steps.map(recordOf) : [];
    return { ...status, steps } as unknown as RunStatus;
  } catch {
    return undefined;
  }
}

function isLost({ state, pid, startedAt }: RunStatus): boolean {
  if (state !== "running" || !Number.isInteger(pid)) return false;
  // Process ids are used again after a restart of the computer, and at every start inside a container. So a run that
  // began before this process cannot belong to it, even if the ids are equal.
  if (pid === process.pid) return startedAt < performance.timeOrigin;
  if (startedAt < Date.now() - uptime() * 1000) return true;
  try {
    process.kill(pid, 0);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ESRCH";
  }
}

function asFailed(status: RunStatus): RunStatus {
  const error = "The program ended before this subagent had finished.";
  const steps = status.steps.map(
    (step): StepStatus => (step.status === "running" ? { ...step, status: "failed", error } : step),
  );
  return { ...status, state: "failed", steps };
}
