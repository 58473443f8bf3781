/** Cobalt, clay and four muted hues that hold on both grounds. None is the red or the green that mean something. */
export const CHART_COLORS = [
  "var(--tavo-accent)",
  "var(--tavo-clay)",
  "#5b9bb5",
  "#9a82c2",
  "#c2a25a",
  "#8b919c",
] as const;
