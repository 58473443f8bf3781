import { getTexts } from "../shell/i18n/language.ts";
import { scheduleTexts } from "../shell/i18n/texts/schedule.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";
import { describeSchedule } from "./describeSchedule.ts";
import { scheduledTaskRepositoryClient } from "./ScheduledTaskRepositoryClient.ts";
import { schedulerEngine } from "./SchedulerEngine.ts";
import { useScheduleStore } from "./scheduleStore.ts";

const log = createLogger("Scheduler");

/**
 * Tells the user which tasks have missed a run, for instance because the program was closed. The notice stays until he
 * closes it: if a reminder was missed, the notice is all that reminds him.
 */
export function tellOfMissedTasks(leftWaiting: readonly string[]): void {
  const missed = Object.values(useScheduleStore.getState().tasks).filter(
    ({ id, isMissed }) => isMissed || leftWaiting.includes(id),
  );
  if (missed.length === 0) return;
  for (const { id } of missed) {
    scheduledTaskRepositoryClient
      .update(id, { isMissed: false })
      .catch((error) => log.warn(`The missed run of task ${id} will be told again`, error));
  }
  const texts = getTexts(scheduleTexts);
  useToastStore.getState().addToast({
    type: "warning",
    title: texts.missed,
    message: missed
      .map((task) => `${task.name} (${describeSchedule(task, texts)})`)
      .join(texts.nameSeparator),
    duration: 0,
    actions: [
      {
        label: missed.length > 1 ? texts.runAll : texts.runNow,
        onClick: () => schedulerEngine.runSoon(missed.map(({ id }) => id)),
      },
    ],
  });
}
