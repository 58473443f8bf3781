import { givenText, recordOf, recordsIn } from "../../../shared/looseValues.ts";
import type { SubagentRun } from "../../../shared/run.ts";

export type ReportedRun = Omit<SubagentRun, "key">;

type Members = Record<string, unknown>;

const RECENT_TOOLS = 6;
const REDACTED_TASK = "[prompt redacted]";

/** The reports in the details of a tool result, in the shape of rows. */
export function extractReportedRuns(details: unknown): ReportedRun[] {
  const { results, completions } = recordOf(details);
  const reports = [results, ...recordsIn(completions).map((completion) => completion.results)];
  return reports.flatMap(recordsIn).flatMap(readReport);
}

function readReport(report: Members): ReportedRun | [] {
  const agent = givenText(report.agent);
  if (!agent) return [];
  const progress = recordOf(report.progress);
  const files = recordOf(report.artifactPaths);
  const task = givenText(report.task);
  return {
    agent,
    task: task === REDACTED_TASK ? undefined : task,
    status: statusOf(report, progress),
    runId: text(report.runId) ?? text(progress.runId),
    asyncDir: text(report.asyncDir) ?? text(progress.asyncDir),
    runIndex: number(report.index) ?? number(progress.index),
    sessionFile: typeof report.sessionFile === "string" ? report.sessionFile : text(files.jsonlPath),
    transcriptPath:
      text(report.transcriptPath) ?? text(progress.transcriptPath) ?? text(files.transcriptPath),
    error: givenText(report.error),
    currentTool: givenText(progress.currentTool),
    currentPath: givenText(progress.currentPath),
    toolCount: number(progress.toolCount),
    turnCount: number(progress.turnCount),
    model: givenText(progress.model) ?? givenText(report.model),
    inputTokens: number(progress.inputTokens),
    outputTokens: number(progress.outputTokens),
    tokens: number(progress.tokens),
    durationMs: number(progress.durationMs),
    recentTools: parseRecentTools(progress.recentTools),
  };
}

function statusOf(report: Members, progress: Members): SubagentRun["status"] {
  const exitCode = number(report.exitCode) ?? 0;
  if (wasStopped(report) || progress.status === "stopped") return "stopped";
  if (givenText(report.error) || report.success === false || (exitCode !== 0 && exitCode !== -1))
    return "error";
  return progress.status === "running" || exitCode === -1 ? "running" : "completed";
}

function parseRecentTools(value: unknown): SubagentRun["recentTools"] {
  const tools = recordsIn(value).flatMap((entry) => {
    const tool = givenText(entry.tool);
    return tool ? { tool, args: givenText(entry.args), endMs: number(entry.endMs) } : [];
  });
  return tools.length > 0 ? tools.slice(-RECENT_TOOLS) : undefined;
}

export function wasStopped({ stopped, state }: Members): boolean {
  return stopped === true || state === "stopped";
}

export function text(value: unknown): string | undefined {
  return typeof value === "string" && value ? value : undefined;
}

function number(value: unknown): number | undefined {
  return Number.isFinite(value) ? (value as number) : undefined;
}
