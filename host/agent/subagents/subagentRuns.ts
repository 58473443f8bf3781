import { SUBAGENT_TOOL } from "../../../runtime/extensions/subagents/createSubagentExtension.ts";
import { givenText, recordOf, recordsIn } from "../../../shared/looseValues.ts";
import type { SubagentRun } from "../../../shared/run.ts";
import { extractReportedRuns, wasStopped } from "./reportedRuns.ts";

interface ProjectionOptions {
  /** The call has ended. */
  final?: boolean;
  isError?: boolean;
  asynchronous?: boolean;
}

/** False for a call that manages runs. */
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

/** The rows after a report. Reports go to the rows of their agent in order: one role may be launched twice. */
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
    // A report without one of these three says that it is over: it must not stay on the row.
    const { error, currentTool, currentPath } = report;
    const key = row?.key ?? `reported:${index}`;
    const task = row?.task ?? report.task;
    rows[index] = given({ ...locator, ...row, ...given(report), key, task, error, currentTool, currentPath });
    updated.add(index);
  }
  return rows;
}

/** The rows of a background run after its end. */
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

/** Without the members that are absent, so that it overwrites nothing with them. */
function given<const Members extends object>(members: Members): Members {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as Members;
}
