const UNITS = [
  ["day", 86_400_000],
  ["hour", 3_600_000],
  ["minute", 60_000],
  ["second", 1000],
] as const;

/** In the largest unit that fits, rounded. */
export function timeSpan(milliseconds: number) {
  const [unit, length] = UNITS.find(([, each]) => milliseconds >= each) ?? UNITS[3];
  return { unit, count: Math.round(milliseconds / length) };
}
