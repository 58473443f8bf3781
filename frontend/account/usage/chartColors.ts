/**
 * Cobalt, clay and four muted hues, readable in the light and the dark theme. Red and green are left out, because they
 * mean failure and success.
 */
export const CHART_COLORS = [
  "var(--tavo-accent)",
  "var(--tavo-clay)",
  "#5b9bb5",
  "#9a82c2",
  "#c2a25a",
  "#8b919c",
] as const;
