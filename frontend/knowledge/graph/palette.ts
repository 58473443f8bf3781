/**
 * Turns the theme's CSS custom properties into `rgba()` strings for the canvas, with an opacity
 * for each use. The result is a snapshot, so `readPalette` has to be called again after a change
 * of theme.
 */
type Channels = [red: number, green: number, blue: number];

/** The graph's colours as plain values: a canvas cannot use CSS custom properties. */
export interface GraphPalette {
  link: string;
  dimmedLink: string;
  focusedLink: string;
  label: string;
  hoveredLabel: string;
  labelHalo: string;
}

export function parseCssColor(written: string): Channels | undefined {
  const text = written.trim();
  if (text.startsWith("#")) {
    // The short form doubles each digit, so "#fa0" becomes "ffaa00". In the long form the slice
    // drops the alpha digits: "#22252d80" is read as "22252d".
    const digits = text.length === 4 ? text.slice(1).replace(/./g, "$&$&") : text.slice(1, 7);
    const value = Number(`0x${digits}`);
    return Number.isNaN(value) ? undefined : [value >> 16, (value >> 8) & 255, value & 255];
  }
  const parts = /rgba?\(([^)]*)\)/
    .exec(text)?.[1]
    ?.trim()
    .split(/[,\s/]+/, 3)
    .map(Number);
  return parts?.length === 3 && parts.every(Number.isFinite) ? (parts as Channels) : undefined;
}

export function readPalette(): GraphPalette {
  const root = document.documentElement;
  const isDark = root.classList.contains("dark");
  const read = (property: string) => parseCssColor(getComputedStyle(root).getPropertyValue(property));
  // The fixed channels for the theme stand in when the property has a form that `parseCssColor`
  // cannot read, such as a named colour.
  const background = read("--tavo-surface") ?? (isDark ? [27, 27, 31] : [255, 255, 255]);
  const foreground = read("--tavo-text-primary") ?? (isDark ? [228, 228, 231] : [35, 35, 40]);
  const colour = (channels: Channels, opacity: number) => `rgba(${channels.join(", ")}, ${opacity})`;
  return {
    link: colour(foreground, isDark ? 0.13 : 0.1),
    dimmedLink: colour(foreground, 0.04),
    focusedLink: colour(foreground, 0.45),
    label: colour(foreground, 0.85),
    hoveredLabel: colour(foreground, 1),
    labelHalo: colour(background, 0.7),
  };
}
