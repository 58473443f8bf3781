import { ChevronRight } from "lucide-react";
import type { SubagentRun } from "../../../shared/run.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useI18n } from "../../shell/i18n/language.ts";
import { TimelineIcon } from "../timeline/TimelineIcon.tsx";
import { activityLine, isAtWork } from "./subagentActivity.ts";

/** The icon and the word for each state of a subagent's run. */
export const RUN_LOOKS = {
  running: { icon: "busy", word: "stateWorking" },
  delegated: { icon: "busy", word: "stateWorking" },
  completed: { icon: "done", word: "stateCompleted" },
  stopped: { icon: "stopped", word: "stateStopped" },
  error: { icon: "failed", word: "stateFailed" },
} as const;

/** The row of one subagent: its name and state, its task, and what it is doing now. */
export function ProjectedRunRow({ run, onOpen }: { run: SubagentRun; onOpen: () => void }) {
  const texts = useI18n().t.chatExtras.subagent;
  const { icon, word } = RUN_LOOKS[run.status];
  const isRunning = isAtWork(run);
  const hasFailed = run.status === "error";
  const task = run.task?.replaceAll(/\s+/g, " ").trim();
  const ofTask = task && (isRunning ? format(texts.workingOn, { task }) : task);
  const summary = hasFailed ? run.error || (task && texts.taskFailed) : ofTask;
  const progress = isRunning && activityLine(run, texts);
  const tone = hasFailed ? "text-warning" : "text-muted";
  return (
    <button type="button" className="subagent-run" onClick={onOpen}>
      <span className={classNames("timeline-row", hasFailed && "text-warning")}>
        <TimelineIcon name={icon} />
        <span className={classNames("truncate font-medium", isRunning && "shimmer")}>{run.agent}</span>
        <span className={classNames("shrink-0", tone)}>{texts[word]}</span>
        <ChevronRight size={14} className="timeline-chevron" />
      </span>
      {summary && (
        <span className={classNames("subagent-line", tone)} title={run.error || task}>
          {summary}
        </span>
      )}
      {progress && <span className="subagent-line text-muted tabular-nums">{progress}</span>}
    </button>
  );
}
