import { SUBAGENT_TOOL } from "../../../runtime/extensions/subagents/createSubagentExtension.ts";
import { givenText, recordOf, recordsIn } from "../../../shared/looseValues.ts";
import type { SubagentRun } from "../../../shared/run.ts";
import { extractReportedRuns, wasStopped } from "./reportedRuns.ts";

interface ProjectionOptions {
  /** True when the call has ended. */
  final?: boolean;
  isError?: boolean;
  asynchronous?: boolean;
}

/** Whether a call starts subagents. The same tool is also used to manage those that are running. */
export function isSubagentLaunch(toolName: string, args: unknown): boolean {
  const { action, agent, tasks } = recordOf(args);
  return toolName === SUBAGENT_TOOL && !action && (typeof agent === "string" || Array.isArray(tasks));
}

export function isAsynchronousSubagentLaunch(args: unknown): boolean {
  return recordOf(args).async === true;
}

export function firstSubagentName(runs: readonly SubagentRun[]): string | undefined {
  return runs[0]?.agent;
}

export function startSubagentRuns(callId: string, args: unknown): SubagentRun[] {
  if (!isSubagentLaunch(SUBAGENT_TOOL, args)) return [];
  const launch = recordOf(args);
  const candidates = typeof launch.agent === "string" ? [launch] : recordsIn(launch.tasks);
  const children = candidates.flatMap((candidate) => {
    const agent = givenText(candidate.agent);
    return agent ? { agent, task: givenText(candidate.task) } : [];
  });
  return children.map((child, index) => ({ key: `${callId}:${index}`, ...child, status: "running" }));
}

/**
 * The rows of a call's subagents after a new report. If the same agent was started twice, the first report about it
 * belongs to its first row, and the second to its second.
 */
export function projectSubagentRuns(
  current: readonly SubagentRun[],
  details: unknown,
  { final, isError, asynchronous }: ProjectionOptions = {},
): SubagentRun[] {
  const root = recordOf(details);
  const locator = given({
    runId: givenText(root.runId) ?? givenText(root.asyncId),
    asyncDir: givenText(root.asyncDir),
  });
  const rows: SubagentRun[] = current.map((row, index) => ({ runIndex: index, ...given(row), ...locator }));
  const reports = extractReportedRuns(details);
  if (reports.length === 0 && final) {
    const status = isError ? "error" : asynchronous ? "delegated" : "completed";
    return rows.map((row) => ({ ...row, status }));
  }
  const updated = new Set<number>();
  for (const report of reports) {
    const matched = rows.findIndex(({ agent }, index) => agent === report.agent && !updated.has(index));
    const index = matched < 0 ? rows.length : matched;
    const row = rows[index];
    // If a report lacks one of these three, the subagent has no error or uses no tool any more. So the row must not
    // keep the old value.
    const { error, currentTool, currentPath } = report;
    const key = row?.key ?? `reported:${index}`;
    const task = row?.task ?? report.task;
    rows[index] = given({ ...locator, ...row, ...given(report), key, task, error, currentTool, currentPath });
    updated.add(index);
  }
  return rows;
}

/** Returns the subagents of a background run with their outcomes, once it has ended. */
export function applyCompletionToRuns(runs: readonly SubagentRun[], completion: unknown): SubagentRun[] {
  const whole = recordOf(completion);
  const unmatched = recordsIn(whole.results).filter(({ agent }) => givenText(agent));
  const hasReports = unmatched.length > 0;
  return runs.map((row) => {
    const index = unmatched.findIndex(({ agent }) => agent === row.agent);
    const applies = hasReports ? index >= 0 : (givenText(whole.agent) ?? row.agent) === row.agent;
    if (!applies) return row;
    const [report = {}] = index < 0 ? [] : unmatched.splice(index, 1);
    const files = recordOf(report.artifactPaths);
    const hasFailed = whole.success === false || report.success === false || typeof report.error === "string";
    return given({
      ...row,
      status: wasStopped(whole) || wasStopped(report) ? "stopped" : hasFailed ? "error" : "completed",
      sessionFile: givenText(files.jsonlPath) ?? row.sessionFile,
      transcriptPath:
        givenText(report.transcriptPath) ?? givenText(files.transcriptPath) ?? row.transcriptPath,
      error: givenText(report.error) ?? givenText(whole.error) ?? row.error,
      currentTool: undefined,
      currentPath: undefined,
    });
  });
}

/** Leaves out undefined properties, so that a spread does not overwrite known values with them. */
function given<const Members extends object>(members: Members): Members {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as Members;
}
