import type { Project } from "../../shared/api/projects.ts";
import {
  DEFAULT_DAY_OF_WEEK,
  DEFAULT_HOUR,
  isWholeNumberIn,
  MAX_INTERVAL_VALUE,
  MIN_INTERVAL_VALUE,
  mailsFoundBy,
  type NewScheduledTask,
  type ScheduledTask,
  type ScheduledTaskPatch,
  type TaskSchedule,
} from "../../shared/schedule.ts";

export interface ScheduleDraft {
  name: string;
  description: string;
  prompt: string;
  frequency: TaskSchedule["frequency"];
  hour: number;
  minute: number;
  /** Exactly what the user has typed, which may be no valid number. */
  intervalValue: string;
  intervalUnit: "seconds" | "minutes";
  dayOfWeek: number;
  date: string;
  // In this member and the three below, an empty text means that nothing is chosen.
  skillName: string;
  workspacePath: string;
  projectId: string;
  outputChannelId: string;
  mailsFound: boolean;
}

export function draftOf(task: ScheduledTask | undefined): ScheduleDraft {
  const { frequency = "daily", time, interval, dayOfWeek, date } = task?.schedule ?? {};
  return {
    name: task?.name ?? "",
    description: task?.description ?? "",
    prompt: task?.prompt ?? "",
    frequency,
    hour: time?.hour ?? DEFAULT_HOUR,
    minute: time?.minute ?? 0,
    intervalValue: String(interval?.value ?? 1),
    intervalUnit: interval?.unit ?? "minutes",
    dayOfWeek: dayOfWeek ?? DEFAULT_DAY_OF_WEEK,
    date: date ?? "",
    skillName: task?.skillName ?? "",
    workspacePath: task?.workspacePath ?? "",
    projectId: task?.projectId ?? "",
    outputChannelId: task?.outputChannelId ?? "",
    mailsFound: task !== undefined && mailsFoundBy(task),
  };
}

export function isIntervalValid({ frequency, intervalValue }: ScheduleDraft): boolean {
  return (
    frequency !== "interval" || isWholeNumberIn(Number(intervalValue), MIN_INTERVAL_VALUE, MAX_INTERVAL_VALUE)
  );
}

export function isComplete(draft: ScheduleDraft): boolean {
  return draft.name.trim() !== "" && draft.prompt.trim() !== "" && isIntervalValid(draft);
}

/** The form's values as the host expects them. A member that is undefined is removed from the stored task. */
export function payloadOf(draft: ScheduleDraft, projects: Record<string, Project>): NewScheduledTask {
  return {
    name: draft.name.trim(),
    description: draft.description.trim() || undefined,
    prompt: draft.prompt.trim(),
    schedule: scheduleOf(draft),
    skillName: draft.skillName || undefined,
    workspacePath: projects[draft.projectId]?.workspacePath ?? (draft.workspacePath.trim() || undefined),
    projectId: draft.projectId || undefined,
    outputChannelId: draft.outputChannelId || undefined,
    mailsFound: draft.mailsFound,
  };
}

/**
 * Returns only what the user has changed in the form. The agent may have changed other members of the task since the
 * form was opened.
 */
export function changesTo(
  task: ScheduledTask,
  draft: ScheduleDraft,
  projects: Record<string, Project>,
): ScheduledTaskPatch {
  const opened = new Map(Object.entries(payloadOf(draftOf(task), projects)));
  const changes = Object.entries(payloadOf(draft, projects)).filter(
    ([name, value]) => JSON.stringify(value) !== JSON.stringify(opened.get(name)),
  );
  // A task that a stranger has asked for has only a stranger's rights. Once the user has written its prompt himself, it
  // has the user's rights.
  if (draft.prompt.trim() !== task.prompt.trim()) changes.push(["isFromStranger", false]);
  return Object.fromEntries(changes);
}

export function scheduleOf(draft: ScheduleDraft): TaskSchedule {
  const { frequency, hour, minute, dayOfWeek, date, intervalUnit: unit } = draft;
  const time = { hour, minute };
  switch (frequency) {
    case "interval":
      return { frequency, interval: { value: Number(draft.intervalValue), unit } };
    case "manual":
      return { frequency };
    case "weekly":
      return { frequency, time, dayOfWeek };
    case "once":
      return { frequency, time, date };
    default:
      return { frequency, time };
  }
}
