import { childOf, childrenOf, type XmlElement } from "./xml.ts";

/**
 * The standard colours, for a workbook without a palette of its own. They begin with number 8; the numbers 0 to 7 mean
 * the same colours as 8 to 15.
 */
const PALETTE =
  "000000ffffffff000000ff000000ffffff00ff00ff00ffff800000008000000080808000800080008080c0c0c08080809999ff993366" +
  "ffffccccffff660066ff80800066ccccccff000080ff00ffffff0000ffff8000808000000080800000ff00ccffccffffccffccffff99" +
  "99ccffff99cccc99ffffcc993366ff33cccc99cc00ffcc00ff9900ff6600666699969696003366339966003300333300993300993366" +
  "333399333333";
/** The theme's colours in the order of the numbers that cells use. The theme itself lists them in another order. */
const THEME_COLORS = "lt1 dk1 lt2 dk2 accent1 accent2 accent3 accent4 accent5 accent6 hlink folHlink".split(
  " ",
);

/**
 * Turns a colour element of the workbook into "#" and six digits; `undefined` if it leaves the choice to the program.
 */
export type ColorResolver = (color: XmlElement | undefined) => string | undefined;

export function colorResolver(styles: XmlElement, theme: XmlElement | undefined): ColorResolver {
  const scheme = childOf(childOf(theme, "themeElements"), "clrScheme");
  const themeColors = THEME_COLORS.map((name) => {
    const [color] = childOf(scheme, name)?.children ?? [];
    return argbToHex(color?.attributes.lastClr ?? color?.attributes.val);
  });
  const own = childrenOf(childOf(childOf(styles, "colors"), "indexedColors"), "rgbColor");

  return (color) => {
    if (!color || isOnAuto(color)) return undefined;
    const { rgb, theme, indexed, tint } = color.attributes;
    let hex: string | undefined;
    if (rgb !== undefined) hex = argbToHex(rgb);
    else if (theme !== undefined) hex = themeColors[Number(theme)];
    else if (indexed !== undefined)
      hex = argbToHex(own[Number(indexed)]?.attributes.rgb) ?? paletteColor(Number(indexed));
    return hex && tint ? tinted(hex, Number(tint)) : hex;
  };
}

const isOnAuto = ({ attributes }: XmlElement) => attributes.auto === "1" || attributes.auto === "true";

/** Leaves out the transparency, the first two digits of a colour such as "FF2F55C8". */
function argbToHex(color: string | undefined): string | undefined {
  const [, digits] = /^#?(?:[\da-f]{2})?([\da-f]{6})$/i.exec(color ?? "") ?? [];
  return digits && `#${digits.toLowerCase()}`;
}

function paletteColor(index: number): string | undefined {
  const at = (index < 8 ? index : index - 8) * 6;
  return argbToHex(PALETTE.slice(at, at + 6));
}

/** Makes a colour lighter (up to 1) or darker (down to -1), keeping its hue. */
function tinted(hex: string, tint: number): string {
  const channels = [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16) / 255);
  const max = Math.max(...channels);
  const min = Math.min(...channels);
  const light = (max + min) / 2;
  const wanted = tint < 0 ? light * (1 + tint) : light + (1 - light) * tint;
  const reach = (at: number) => 1 - Math.abs(2 * at - 1);
  const factor = reach(light) === 0 ? 0 : reach(wanted) / reach(light);
  const digits = channels.map((channel) =>
    Math.round(Math.min(1, Math.max(0, wanted + (channel - light) * factor)) * 255)
      .toString(16)
      .padStart(2, "0"),
  );
  return `#${digits.join("")}`;
}
