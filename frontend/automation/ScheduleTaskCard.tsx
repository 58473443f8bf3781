import { Clock } from "lucide-react";
import type { ScheduledTask } from "../../shared/schedule.ts";
import { classNames } from "../shell/classNames.ts";
import { useTexts } from "../shell/i18n/language.ts";
import { scheduleTexts } from "../shell/i18n/texts/schedule.ts";
import { useNow } from "../shell/useNow.ts";
import { describeSchedule, formatTimeAgo } from "./describeSchedule.ts";
import { StateDot } from "./StateDot.tsx";
import { useScheduleStore } from "./scheduleStore.ts";
import { TaskSwitch } from "./TaskSwitch.tsx";

const AGE_TICK_MS = 30_000;

export function ScheduleTaskCard({ task, isSelected }: { task: ScheduledTask; isSelected: boolean }) {
  const texts = useTexts(scheduleTexts);
  const { id, name, status, lastRunAt, runs } = task;
  const lastState = runs[0]?.status;
  const now = useNow(AGE_TICK_MS);
  return (
    <li
      data-task-card
      className={classNames(
        "relative flex min-w-0 flex-col gap-1 rounded-card border bg-card p-3 transition-colors duration-120",
        isSelected ? "border-accent" : "border-border hover:border-border-strong",
      )}
    >
      <div className="flex h-6 items-center gap-2">
        <StateDot state={status} />
        {/* This button covers the whole card, so that a click anywhere selects the task. The card itself can't be a
           button, because it contains the task's switch. */}
        <button
          type="button"
          title={name}
          className="covering-button min-w-0 flex-1 truncate rounded-card text-left font-medium"
          onClick={() => useScheduleStore.getState().setSelectedTaskId(id)}
        >
          {name}
        </button>
        <span className="relative flex">
          <TaskSwitch task={task} area="ScheduleTaskCard" />
        </span>
      </div>
      <p className="flex items-center gap-1.5 text-list text-secondary">
        <Clock size={13} className="shrink-0 text-muted" />
        <span className="truncate">{describeSchedule(task, texts)}</span>
      </p>
      {lastRunAt !== undefined && (
        <p className="truncate text-muted text-note tabular-nums">
          {`${texts.lastRun}: ${formatTimeAgo(lastRunAt, now, texts.ago)}`}
          {lastState === "running" && <span className="text-warning"> · {texts.runStatusRunning}</span>}
          {lastState === "error" && <span className="text-danger"> · {texts.runStatusError}</span>}
        </p>
      )}
    </li>
  );
}
