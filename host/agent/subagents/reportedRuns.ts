import type { EveryMember } from "../../../shared/EveryMember.ts";
import { givenText, numberIn, recordOf, recordsIn } from "../../../shared/looseValues.ts";
import type { SubagentRun } from "../../../shared/run.ts";

export type ReportedRun = Omit<SubagentRun, "key">;

type Members = Record<string, unknown>;

const RECENT_TOOLS = 6;
const REDACTED_TASK = "[prompt redacted]";

/** What the details of a tool result report about subagents, in the form of the rows that the chat shows. */
export function extractReportedRuns(details: unknown): ReportedRun[] {
  const { results, completions } = recordOf(details);
  const reports = [results, ...recordsIn(completions).map((completion) => completion.results)];
  return reports.flatMap(recordsIn).flatMap(readReport);
}

function readReport(report: Members): EveryMember<ReportedRun> | [] {
  const agent = givenText(report.agent);
  if (!agent) return [];
  const progress = recordOf(report.progress);
  const files = recordOf(report.artifactPaths);
  const task = givenText(report.task);
  return {
    agent,
    task: task === REDACTED_TASK ? undefined : task,
    status: statusOf(report, progress),
    runId: givenText(report.runId) ?? givenText(progress.runId),
    asyncDir: givenText(report.asyncDir) ?? givenText(progress.asyncDir),
    runIndex: numberIn(report.index) ?? numberIn(progress.index),
    sessionFile: typeof report.sessionFile === "string" ? report.sessionFile : givenText(files.jsonlPath),
    transcriptPath:
      givenText(report.transcriptPath) ??
      givenText(progress.transcriptPath) ??
      givenText(files.transcriptPath),
    error: givenText(report.error),
    currentTool: givenText(progress.currentTool),
    currentPath: givenText(progress.currentPath),
    toolCount: numberIn(progress.toolCount),
    turnCount: numberIn(progress.turnCount),
    model: givenText(progress.model) ?? givenText(report.model),
    inputTokens: numberIn(progress.inputTokens),
    outputTokens: numberIn(progress.outputTokens),
    tokens: numberIn(progress.tokens),
    durationMs: numberIn(progress.durationMs),
    recentTools: parseRecentTools(progress.recentTools),
  };
}

function statusOf(report: Members, progress: Members): SubagentRun["status"] {
  const exitCode = numberIn(report.exitCode) ?? 0;
  if (wasStopped(report) || progress.status === "stopped") return "stopped";
  if (givenText(report.error) || report.success === false || (exitCode !== 0 && exitCode !== -1))
    return "error";
  return progress.status === "running" || exitCode === -1 ? "running" : "completed";
}

function parseRecentTools(value: unknown): SubagentRun["recentTools"] {
  const tools = recordsIn(value).flatMap((entry) => {
    const tool = givenText(entry.tool);
    return tool ? { tool, args: givenText(entry.args), endMs: numberIn(entry.endMs) } : [];
  });
  return tools.length > 0 ? tools.slice(-RECENT_TOOLS) : undefined;
}

export function wasStopped({ stopped, state }: Members): boolean {
  return stopped === true || state === "stopped";
}
