export const LINK_COLOR = "#0563c1";

/** For each colour, its CSS variable without "--tavo-grid-", and the colour to use if no theme sets it. */
const VARIABLES = {
  cellBg: ["cell-bg", "#ffffff"],
  fg: ["fg", "#0a0a0a"],
  headerBg: ["header-bg", "#f4f5f8"],
  headerFg: ["header-fg", "#585757"],
  gridLine: ["grid-line", "#e6e6e6"],
  mutedLine: ["muted-line", "#c6c6c6"],
  selection: ["selection", "rgba(75, 137, 255, .6)"],
  locked: ["locked-indicator", "rgba(61, 153, 112, 0.42)"],
} as const;

export type Theme = Record<keyof typeof VARIABLES | "interfaceFont", string>;

export function readTheme(element: Element): Theme {
  const style = getComputedStyle(element);
  const colors = Object.entries(VARIABLES).map(([name, [variable, fallback]]) => [
    name,
    style.getPropertyValue(`--tavo-grid-${variable}`).trim() || fallback,
  ]);
  return { ...Object.fromEntries(colors), interfaceFont: style.fontFamily || "sans-serif" };
}

export function isAutomaticBackground(background: string): boolean {
  return ["", "#ffffff", "#fff"].includes(background.toLowerCase());
}

export function resolveCellBg(background: string, theme: Theme): string {
  return isAutomaticBackground(background) ? theme.cellBg : background;
}

export function isAutomaticColor(color: string): boolean {
  return ["", "#0a0a0a", "#000000", "#000"].includes(color.toLowerCase());
}

/** Black is taken for "no colour chosen", and becomes whatever can be read on the background. */
export function resolveCellColor(color: string, background: string, theme: Theme): string {
  if (!isAutomaticColor(color)) return color;
  const rgb = parseRgb(background);
  if (!rgb) return theme.fg;
  return (0.299 * rgb[0] + 0.587 * rgb[1] + 0.114 * rgb[2]) / 255 > 0.55 ? "#0a0a0a" : "#ffffff";
}

export function parseRgb(color: string): [red: number, green: number, blue: number] | undefined {
  const text = color.trim();
  const hex = /^#(?:(\w)(\w)(\w)$|(\w\w)(\w\w)(\w\w))/.exec(text)?.slice(1).filter(Boolean);
  const channels =
    hex?.map((digits) => Number.parseInt(digits.padEnd(2, digits), 16)) ??
    /^rgba?\s*\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)/i.exec(text)?.slice(1).map(Number);
  return channels?.every(Number.isFinite) ? (channels as [number, number, number]) : undefined;
}
