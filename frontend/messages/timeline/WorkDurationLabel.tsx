/*
 * Shows how long a turn has worked. The time is computed from the clock at each drawing; the timer
 * only causes drawings.
 */
import { memo, useEffect, useState } from "react";
import { useI18n } from "../../shell/i18n/language.ts";
import { calculateElapsedSeconds, formatDuration, msToNextSecond, type WorkTime } from "./workDuration.ts";

/** Updates itself each second while the turn runs, so that nothing around it has to be drawn again. */
export const WorkDurationLabel = memo(function WorkDurationLabel(time: WorkTime) {
  const { t, format } = useI18n();
  const { isActive, startedAt } = time;
  // The number itself is never read. Changing it makes React draw the label again.
  const [, redraw] = useState(0);

  useEffect(() => {
    if (!isActive || !startedAt) return;
    let timer: ReturnType<typeof setTimeout>;
    // Each wait is measured anew from the clock, so late timers do not add up to a drift.
    const wait = () => {
      timer = setTimeout(
        () => {
          redraw((ticks) => ticks + 1);
          wait();
        },
        msToNextSecond(startedAt, Date.now()),
      );
    };
    wait();
    return () => clearTimeout(timer);
  }, [isActive, startedAt]);

  const seconds = calculateElapsedSeconds(time, Date.now());
  if (seconds === null) return t.chat.thinkingProcess;
  return (
    <span className="tabular-nums">
      {format(t.chatExtras.taskBlock.workedFor, { duration: formatDuration(seconds) })}
    </span>
  );
});
