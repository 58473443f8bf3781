import { asText } from "../../../shared/looseValues.ts";
import {
  DEFAULT_DAY_OF_WEEK,
  DEFAULT_HOUR,
  INTERVAL_UNITS,
  isWholeNumberIn,
  MAX_INTERVAL_VALUE,
  MIN_INTERVAL_VALUE,
  SCHEDULE_FREQUENCIES,
  type TaskSchedule,
} from "../../../shared/schedule.ts";
import { isOneOf } from "../toolInput.ts";

type ToolInput = Record<string, unknown>;
type Frequency = TaskSchedule["frequency"];

const TIME_OF_DAY = ["time_hour", "time_minute"];

/** The parameters that say something about a schedule of each frequency. */
const PARAMETERS_READ: Record<Frequency, string[]> = {
  interval: ["interval_value", "interval_unit"],
  hourly: ["time_minute"],
  daily: TIME_OF_DAY,
  weekdays: TIME_OF_DAY,
  weekly: [...TIME_OF_DAY, "day_of_week"],
  manual: [],
};

export function parseFrequency(value: unknown): Frequency {
  const frequency = asText(value).trim();
  if (!isOneOf(SCHEDULE_FREQUENCIES, frequency)) throw new Error("缺少有效的执行频率 (frequency)");
  return frequency;
}

/** What the input leaves out comes from `kept`, or else has its usual value. */
export function buildSchedule(
  frequency: Frequency,
  input: ToolInput,
  kept: Partial<TaskSchedule> = {},
): TaskSchedule {
  const hour = numberUpTo(23, input.time_hour, "time_hour 必须在 0-23 之间") ?? kept.time?.hour;
  const minute = numberUpTo(59, input.time_minute, "time_minute 必须在 0-59 之间") ?? kept.time?.minute ?? 0;
  const day = numberUpTo(6, input.day_of_week, "day_of_week 必须在 0-6 之间 (0=周日)") ?? kept.dayOfWeek;
  const time = { hour: frequency === "hourly" ? 0 : (hour ?? DEFAULT_HOUR), minute };
  switch (frequency) {
    case "manual":
      return { frequency };
    case "interval": {
      const { value, unit } = kept.interval ?? {};
      return {
        frequency,
        interval: parseInterval(input.interval_value ?? value, input.interval_unit ?? unit),
      };
    }
    case "weekly":
      return { frequency, time, dayOfWeek: day ?? DEFAULT_DAY_OF_WEEK };
    default:
      return { frequency, time };
  }
}

/** A frequency begins the times anew; without one, the input changes what it names. Nothing when it names nothing. */
export function changedSchedule(current: TaskSchedule, input: ToolInput): TaskSchedule | undefined {
  if (isGiven(input.frequency)) {
    return buildSchedule(parseFrequency(input.frequency), input, { interval: current.interval });
  }
  const given = [...PARAMETERS_READ.interval, ...PARAMETERS_READ.weekly].filter((name) =>
    isGiven(input[name]),
  );
  if (given.length === 0) return undefined;
  const frequency = parseFrequency(current.frequency);
  const schedule = buildSchedule(frequency, input, current);
  // Else the user would be told of a change that has not happened.
  if (!given.some((name) => PARAMETERS_READ[frequency].includes(name))) {
    throw new Error(`频率 ${frequency} 不使用 ${given.join("、")}；如需改变频率，请同时提供 frequency`);
  }
  return schedule;
}

function parseInterval(value: unknown, unit: unknown): TaskSchedule["interval"] {
  const number = Number(value);
  if (!isWholeNumberIn(number, MIN_INTERVAL_VALUE, MAX_INTERVAL_VALUE)) {
    throw new Error(`interval_value 必须是 ${MIN_INTERVAL_VALUE}-${MAX_INTERVAL_VALUE} 的整数`);
  }
  const name = asText(unit).trim();
  if (!isOneOf(INTERVAL_UNITS, name)) throw new Error("interval_unit 必须为 seconds 或 minutes");
  return { value: number, unit: name };
}

function numberUpTo(most: number, value: unknown, refusal: string): number | undefined {
  if (!isGiven(value)) return undefined;
  const number = Number(value);
  if (!isWholeNumberIn(number, 0, most)) throw new Error(refusal);
  return number;
}

/** Models write null or the empty text for what they leave out, and either would read as midnight. */
function isGiven(value: unknown): boolean {
  return (value ?? "") !== "";
}
