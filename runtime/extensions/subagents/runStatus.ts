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
  /** As the launch has named it, also where that is an alias. */
  agent: string;
  status: ChildState;
  transcriptPath: string;
  sessionFile?: string | undefined;
  error?: string | undefined;
  model?: string | undefined;
  /** See `ToolResultMessage`. */
  hasActed?: boolean;
  startedAt?: number | undefined;
  endedAt?: number | undefined;
  durationMs?: number | undefined;
}

/** What outlives the process of a delegated run. It lies outside the conversation, so it holds no task and no answer. */
export interface RunStatus {
  runId: string;
  /** The file of the session that has launched it. */
  sessionId: string;
  state: ChildState;
  startedAt: number;
  /** Of the process that runs it: two may share the folder. */
  pid: number;
  steps: StepStatus[];
  /** What its children have used, until a tool result has told the parent's session of it. */
  uncountedUsage?: Usage | undefined;
}

const RUNS_FOLDER = "async-subagent-runs";
const STATUS_FILE = "status.json";
const LARGEST_STATUS = 1024 * 1024;
const RUN_ID = /^[A-Za-z0-9][\w-]{0,63}$/;

/** Nothing for an id that could lead elsewhere. */
export function runFolder(root: string, runId: string): string | undefined {
  return RUN_ID.test(runId) ? join(root, RUNS_FOLDER, runId) : undefined;
}

export function writeRunStatus(folder: string, status: RunStatus): Promise<void> {
  return replaceFile(join(folder, STATUS_FILE), JSON.stringify(status), 0o600);
}

/** A run whose process is gone reads as failed. Nothing for a file that is missing or no status. */
export async function readRunStatus(folder: string): Promise<RunStatus | undefined> {
  const status = await readStored(folder);
  return status && isLost(status) ? asFailed(status) : status;
}

/** Notes the end of the runs that a crash has left, before another process gets the id of theirs. */
export async function settleLostRuns(root: string): Promise<void> {
  for (const runId of await readdir(join(root, RUNS_FOLDER)).catch(() => [])) {
    const folder = join(root, RUNS_FOLDER, runId);
    const status = await readStored(folder);
    if (!status) continue;
    // Its conversation has been deleted.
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
  // Process ids come again: after a restart of the computer, and at every start inside a container.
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
