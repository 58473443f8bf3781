import { format, getI18n } from "../../shell/i18n/language.ts";

export interface WorkTime {
  isActive: boolean;
  /** Milliseconds since the epoch, as is `endedAt`. */
  startedAt?: number;
  endedAt?: number;
  /** As it was recorded when the turn ended. */
  durationSeconds?: number;
}

/** How long a turn has worked, in whole seconds, or null if that is not known. */
export function calculateElapsedSeconds(
  { isActive, startedAt, endedAt, durationSeconds }: WorkTime,
  now: number,
): number | null {
  if (isActive && startedAt) return Math.max(0, Math.floor((now - startedAt) / 1000));
  if (durationSeconds !== undefined) return durationSeconds;
  if (startedAt && endedAt) return Math.max(0, Math.round((endedAt - startedAt) / 1000));
  return null;
}

/** How long to wait until the next whole second of work, and a little more so as not to come too early. */
export function msToNextSecond(startedAt: number, now: number): number {
  return Math.max(120, 1000 - ((now - startedAt) % 1000) + 24);
}

export function formatDuration(duration: number): string {
  const { durationMinutesSeconds, durationSeconds } = getI18n().chatExtras.taskBlock;
  const total = Math.max(0, Math.round(duration));
  const minutes = Math.floor(total / 60);
  const seconds = total % 60;
  return minutes > 0
    ? format(durationMinutesSeconds, { minutes, seconds })
    : format(durationSeconds, { seconds });
}
