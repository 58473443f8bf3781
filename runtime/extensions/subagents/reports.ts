import { readFile } from "node:fs/promises";
import { excerpt } from "../../tools/toolOutput.ts";
import { answerFileOf } from "./ChildRun.ts";
import type { DelegatedRun } from "./DelegatedRun.ts";
import type { RunStatus, StepStatus } from "./runStatus.ts";

const EXIT_CODES = { running: -1, completed: 0, failed: 1, stopped: 1 };

/** Details of a tool result, for the program and not for the model: a report on each subagent, in their order. */
export function progressDetails({ id, folder, children }: DelegatedRun) {
  const results = children.map(({ step, progress, usage }, index) => {
    const { status, model, startedAt, durationMs } = step;
    return {
      ...stepReport(step, index),
      progress: {
        ...progress,
        status,
        model,
        inputTokens: usage.input + usage.cacheRead + usage.cacheWrite,
        outputTokens: usage.output,
        tokens: usage.totalTokens,
        durationMs: durationMs ?? (startedAt && Date.now() - startedAt),
      },
    };
  });
  return { runId: id, asyncDir: folder, results };
}

/** Details of a tool result, for the program and not for the model: how each subagent of a background run has ended. */
export function completionDetails({ runId, steps }: RunStatus) {
  return { runId, completions: [{ runId, results: steps.map(stepReport) }] };
}

function stepReport({ agent, status, error, model, sessionFile, transcriptPath }: StepStatus, index: number) {
  return {
    agent,
    index,
    state: status,
    exitCode: EXIT_CODES[status],
    ...(status !== "running" && { success: status === "completed", stopped: status === "stopped" }),
    error,
    model,
    sessionFile,
    transcriptPath,
  };
}

/** The text of a tool result, for the model: what each subagent has answered, or why it has not. */
export async function answersText({ steps }: RunStatus): Promise<string> {
  const sections = await Promise.all(
    steps.map(
      async (step, index) => `## ${index + 1}. ${step.agent}: ${step.status}\n\n${await outcomeOf(step)}`,
    ),
  );
  return sections.join("\n\n");
}

async function outcomeOf(step: StepStatus): Promise<string> {
  if (step.status !== "completed") return step.error ?? "It has given no answer.";
  const file = answerFileOf(step);
  const { text, isCut, first, last, total } = excerpt(await readFile(file, "utf8"), "start");
  return isCut ? `${text}\n\n[Showing lines ${first}-${last} of ${total}. The whole answer: ${file}]` : text;
}
