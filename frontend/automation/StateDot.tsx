import type { ScheduledTask, ScheduledTaskRun } from "../../shared/schedule.ts";
import { classNames } from "../shell/classNames.ts";

const LOOKS: Record<ScheduledTask["status"] | ScheduledTaskRun["status"], string> = {
  active: "bg-success",
  paused: "bg-border-strong",
  running: "animate-pulse bg-warning",
  completed: "bg-success",
  error: "bg-danger",
};

/** Screen readers skip this dot: a word or a switch beside it says the same. */
export function StateDot({ state, className }: { state: keyof typeof LOOKS; className?: string }) {
  return <span aria-hidden className={classNames("size-2 shrink-0 rounded-full", LOOKS[state], className)} />;
}
