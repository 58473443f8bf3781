/*
 * Builds the buttons for picking colours and borders and passes the picks to a callback.
 * `markChosen` finds the current pick by comparing accessible labels, so a button's label also
 * serves as its identity. The border palette keeps its line style and colour in closure variables,
 * which last as long as its elements do.
 */
import type { IconNode } from "lucide";
import { button, h } from "../dom/elements.ts";
import { icon } from "../dom/icons.ts";
import { BORDER_MODES, type BorderChoice } from "../model/formatting.ts";
import type { LineStyle } from "../sheetRecord.ts";
import { t } from "../texts/locale.ts";
import { divider } from "./Popup.ts";

/** Greys, then each hue from pale to dark. Black text and a white background mean "automatic": the theme decides. */
const COLORS = [
  "#0a0a0a #374151 #6b7280 #9ca3af #d1d5db #e5e7eb #f3f4f6 #ffffff",
  "#fee2e2 #ffedd5 #fef9c3 #dcfce7 #cffafe #dbeafe #ede9fe #fce7f3",
  "#fca5a5 #fdba74 #fde047 #86efac #67e8f9 #93c5fd #c4b5fd #f9a8d4",
  "#ef4444 #f97316 #eab308 #22c55e #06b6d4 #3b82f6 #8b5cf6 #ec4899",
  "#b91c1c #c2410c #a16207 #15803d #0e7490 #1d4ed8 #6d28d9 #be185d",
].flatMap((row) => row.split(" "));

const LINE_STYLES: LineStyle[] = ["thin", "medium", "thick", "dashed", "dotted", "double"];

/**
 * SVG path data. Each piece starts with an absolute `M`, so pieces can be joined without a
 * separator: top and right give `M3 3h18M21 3v18`.
 */
const LINES = {
  top: "M3 3h18",
  right: "M21 3v18",
  bottom: "M3 21h18",
  left: "M3 3v18",
  horizontal: "M3 12h18",
  vertical: "M12 3v18",
};
const OUTSIDE = LINES.top + LINES.right + LINES.bottom + LINES.left;
const INSIDE = LINES.horizontal + LINES.vertical;
/**
 * Needs a path for each border mode. `M0 0` draws nothing, so "none" shows just the faint grid
 * behind it.
 */
const BORDER_PATHS = { ...LINES, all: OUTSIDE + INSIDE, inside: INSIDE, outside: OUTSIDE, none: "M0 0" };

export function colorPalette(choose: (color: string) => void): HTMLElement {
  const swatches = COLORS.map((color) => {
    const swatch = button("swatch", { "aria-label": color }, () => choose(color));
    swatch.style.background = color;
    return swatch;
  });
  return h("div", "palette", {}, ...swatches);
}

/**
 * Expects the choices to be direct children of the group. A label that matches none, such as a
 * colour outside the palette, leaves all of them unpressed.
 */
export function markChosen(group: Element, label: string): void {
  for (const choice of group.children) choice.ariaPressed = String(choice.ariaLabel === label);
}

/** A picked line style or colour is only remembered. A press on a button for the sides then applies both. */
export function borderPalette(choose: (choice: BorderChoice) => void): HTMLElement[] {
  let style: LineStyle = "thin";
  // One of the palette's greys, so a swatch is marked from the start.
  let color = "#6b7280";
  const named = (name: string) => ({ "aria-label": name, title: name });
  const modeButtons = BORDER_MODES.map((mode) => {
    const glyph: IconNode = [
      ["path", { d: BORDER_PATHS.all, opacity: "0.25" }],
      ["path", { d: BORDER_PATHS[mode] }],
    ];
    // `style` and `color` are read at the press, so the action carries the latest picks.
    return button("tool", named(t(`border.${mode}`)), () => choose({ mode, style, color }), icon(glyph));
  });
  const styleButtons = LINE_STYLES.map((each) => {
    const pick = () => {
      style = each;
      showChoice();
    };
    return button("tool", named(t(`line.${each}`)), pick, h("span", "line-sample", { "data-line": each }));
  });
  const styles = h("div", "line-styles", {}, ...styleButtons);
  const colors = colorPalette((picked) => {
    color = picked;
    showChoice();
  });
  // Defined after the handlers that call it, which is fine because they run only on a press. Both
  // groups are marked again after either pick.
  const showChoice = () => {
    markChosen(styles, t(`line.${style}`));
    markChosen(colors, color);
  };
  showChoice();
  return [h("div", "border-modes", {}, ...modeButtons), divider(), styles, divider(), colors];
}
