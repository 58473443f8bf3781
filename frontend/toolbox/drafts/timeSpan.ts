const UNITS = [
  ["day", 86_400_000],
  ["hour", 3_600_000],
  ["minute", 60_000],
  ["second", 1000],
] as const;

/** Gives the time in the largest unit that fits, rounded: 90 minutes are 2 hours. */
export function timeSpan(milliseconds: number) {
  const [unit, length] = UNITS.find(([, each]) => milliseconds >= each) ?? UNITS[3];
  return { unit, count: Math.round(milliseconds / length) };
}
