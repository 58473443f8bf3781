import type { ScheduledTask } from "../../shared/schedule.ts";
import { getTexts, useTexts } from "../shell/i18n/language.ts";
import { scheduleTexts } from "../shell/i18n/texts/schedule.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { showFailure } from "../shell/toasts/showFailure.ts";
import { Toggle } from "../shell/ui/Toggle.tsx";
import { scheduledTaskRepositoryClient } from "./ScheduledTaskRepositoryClient.ts";

/** Switches a task's schedule on and off. `area` names the view in the log. */
export function TaskSwitch({ task, area }: { task: ScheduledTask; area: string }) {
  const texts = useTexts(scheduleTexts);
  const isActive = task.status === "active";
  const flip = () =>
    scheduledTaskRepositoryClient
      .update(task.id, { status: isActive ? "paused" : "active" })
      .catch((error) => {
        createLogger(area).error("failed to update task:", error);
        showFailure(getTexts(scheduleTexts).changeFailed, error);
      });
  return <Toggle checked={isActive} onChange={flip} aria-label={texts.active} />;
}
