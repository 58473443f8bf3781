import { formatDate } from "../../shell/i18n/formatDate.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";

const MS_MIN = 60_000;
const MS_HOUR = 60 * MS_MIN;
const MS_DAY = 24 * MS_HOUR;
const MS_MONTH = 30 * MS_DAY;
const MS_YEAR = 365 * MS_DAY;

/** The time of a message, such as "5 minutes ago" or "Yesterday 14:05". */
export function formatRelativeTime(ts: number, now = Date.now()): string {
  const { chat } = getI18n();
  const age = now - ts;
  if (age < MS_MIN) return chat.timeJustNow;
  if (age < MS_HOUR) return format(chat.timeMinutesAgo, { n: Math.floor(age / MS_MIN) });
  const timeOfDay = formatDate(ts, { hour: "2-digit", minute: "2-digit" });
  // Days are rounded: one with a change to summer time has 23 or 25 hours.
  const days = Math.round((startOfDay(now) - startOfDay(ts)) / MS_DAY);
  if (days === 0) return timeOfDay;
  if (days === 1) return `${chat.dayYesterday} ${timeOfDay}`;
  const isThisYear = new Date(ts).getFullYear() === new Date(now).getFullYear();
  const date = formatDate(ts, { month: "short", day: "numeric", ...(!isThisYear && { year: "numeric" }) });
  return `${date} ${timeOfDay}`;
}

function startOfDay(time: number): number {
  return new Date(time).setHours(0, 0, 0, 0);
}

/** The age of a conversation, for lists. Rougher than the time of a message, for example "3 days ago". */
export function formatCoarseRelativeTime(ts: number, now = Date.now()): string {
  const { chat } = getI18n();
  const age = now - ts;
  if (age < MS_MIN) return chat.timeJustNow;
  const steps = [
    [MS_HOUR, MS_MIN, chat.timeMinutesAgo],
    [MS_DAY, MS_HOUR, chat.timeHoursAgo],
    [MS_MONTH, MS_DAY, chat.timeDaysAgo],
    [MS_YEAR, MS_MONTH, chat.timeMonthsAgo],
    [Number.POSITIVE_INFINITY, MS_YEAR, chat.timeYearsAgo],
  ] as const;
  const [, unit, text] = steps.find(([limit]) => age < limit) ?? steps[4];
  return format(text, { n: Math.floor(age / unit) });
}

export function formatFullTime(ts: number): string {
  return formatDate(ts, { dateStyle: "full", timeStyle: "medium" });
}
