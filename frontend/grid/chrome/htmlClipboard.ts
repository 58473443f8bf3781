import { CellRange } from "../cells/CellRange.ts";
import { fontCss } from "../fonts.ts";
import type { PastedTable } from "../model/paste.ts";
import { parseRgb } from "../paint/colors.ts";
import type { FullStyle } from "../settings.ts";
import { type Borders, type CellStyle, type LineStyle, SIDES } from "../sheetRecord.ts";

const MOST_COLUMNS = 1000;

/**
 * The elements, attributes and properties that are copied from pasted HTML. None of them can hold an address, so
 * nothing is loaded from the network.
 */
const KEPT_ELEMENTS = new Set(
  "table thead tbody tfoot tr td th b strong i em u s strike del font".split(" "),
);
const KEPT_ATTRIBUTES = "class id align valign bgcolor border color face size".split(" ");
const KEPT_PROPERTIES = [
  ..."font-family font-size font-weight font-style color background-color text-decoration-line".split(" "),
  ..."text-align vertical-align white-space-collapse text-wrap-mode text-wrap".split(" "),
  ...SIDES.flatMap((side) => ["width", "style", "color"].map((part) => `border-${side}-${part}`)),
];
const NEVER_SHOWN = "script, style, template, noscript, iframe, object, title";

/**
 * Reads the first table of HTML from anywhere. The HTML is parsed into a document that runs and fetches nothing.
 * Only a cleaned copy enters the page, unseen and in a closed shadow tree, for the browser to compute its styles.
 */
export function parseHtmlClipboard(html: string, usual: FullStyle): PastedTable | undefined {
  const source = new DOMParser().parseFromString(html, "text/html");
  const original = source.querySelector("table");
  if (!original) return undefined;
  const rules = [...source.querySelectorAll("style")].map((style) => style.textContent).join("\n");
  for (const element of original.querySelectorAll(NEVER_SHOWN)) element.remove();
  const copies = new Map<Element, HTMLElement>();
  const host = document.createElement("div");
  host.style.cssText = "all: initial; display: none";
  host.style.font = fontCss(usual.font);
  host.style.color = usual.color;
  const shadow = host.attachShadow({ mode: "closed" });
  shadow.adoptedStyleSheets = [cleanRules(rules)];
  shadow.append(cleanCopy(original, copies));
  document.body.append(host);
  try {
    return readTable(original, (cell) => styleFromCell(copies.get(cell) as HTMLElement));
  } finally {
    host.remove();
  }
}

function copyProperties(from: CSSStyleDeclaration, to: CSSStyleDeclaration): void {
  for (const name of KEPT_PROPERTIES) {
    const value = from.getPropertyValue(name);
    if (value) to.setProperty(name, value);
  }
}

function cleanRules(text: string): CSSStyleSheet {
  const [parsed, clean] = [new CSSStyleSheet(), new CSSStyleSheet()];
  parsed.replaceSync(text.replace(/@import[^;]*;?/gi, ""));
  for (const rule of parsed.cssRules) {
    // A selector with a namespace, such as `ns|td`, needs an `@namespace` rule of the pasted sheet. Without it
    // `insertRule` would throw.
    if (!(rule instanceof CSSStyleRule) || rule.selectorText.includes("|")) continue;
    const place = clean.insertRule(`${rule.selectorText} {}`, clean.cssRules.length);
    copyProperties(rule.style, (clean.cssRules[place] as CSSStyleRule).style);
  }
  return clean;
}

function cleanCopy(element: Element, copies: Map<Element, HTMLElement>): HTMLElement {
  const copy = document.createElement(KEPT_ELEMENTS.has(element.localName) ? element.localName : "span");
  for (const name of KEPT_ATTRIBUTES) {
    const value = element.getAttribute(name);
    if (value !== null) copy.setAttribute(name, value);
  }
  if (element instanceof HTMLElement && element.hasAttribute("style"))
    copyProperties(element.style, copy.style);
  for (const child of element.childNodes) {
    if (child instanceof Element) copy.append(cleanCopy(child, copies));
    else if (child instanceof Text) copy.append(child.data);
  }
  copies.set(element, copy);
  return copy;
}

function readTable(table: HTMLTableElement, styleOf: (cell: Element) => CellStyle): PastedTable | undefined {
  const sourceRows = [...table.rows];
  const rows: PastedTable["rows"] = sourceRows.map(() => []);
  const merges: CellRange[] = [];
  rows.forEach((slots, ri) => {
    let ci = 0;
    for (const cell of sourceRows[ri]?.cells ?? []) {
      while (slots[ci]) ci++;
      if (ci >= MOST_COLUMNS) break;
      const span = (name: string, most: number) =>
        Math.min(Math.max(Number.parseInt(cell.getAttribute(name) ?? "", 10) || 1, 1), most);
      const [down, widest] = [span("rowspan", rows.length - ri), span("colspan", MOST_COLUMNS - ci)];
      // Merged areas must not overlap, so a cell's `colspan` ends where a cell from a row above reaches down.
      let across = 1;
      while (across < widest && !slots[ci + across]) across++;
      for (const covered of rows.slice(ri, ri + down)) {
        for (let step = 0; step < across; step++) covered[ci + step] = "covered";
      }
      const style = styleOf(cell);
      slots[ci] = { text: cellText(cell, style.textwrap === true), style };
      if (down > 1 || across > 1) merges.push(new CellRange(ri, ci, ri + down - 1, ci + across - 1));
    }
  });
  return rows.some((slots) => slots.length > 0) ? { rows, merges } : undefined;
}

/** A line break in the HTML source counts as a space, as in a browser, unless the cell's style keeps line breaks. */
function cellText(cell: Element, keepsLines: boolean): string {
  const read = (node: Node): string => {
    if (node instanceof Text) return keepsLines ? node.data : node.data.replace(/\s*\n\s*/g, " ");
    return node.nodeName === "BR" ? "\n" : [...node.childNodes].map(read).join("");
  };
  const lines = read(cell)
    .replaceAll("\u00a0", " ")
    .split(/\r\n?|\n/);
  return lines
    .map((line) => line.trim())
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

/** Some programs style the cell itself, others an element inside it that holds all of its text. */
function styleFromCell(cell: HTMLElement): CellStyle {
  const own = getComputedStyle(cell);
  const whole = cell.textContent.trim();
  let text = own;
  let decorations = own.textDecorationLine;
  for (let inner: Element | undefined = cell; whole !== ""; ) {
    inner = [...inner.children].find((child) => child.textContent.trim() === whole);
    if (!inner) break;
    text = getComputedStyle(inner);
    decorations += text.textDecorationLine;
  }
  const [color, bgcolor, border] = [hexColor(text.color), hexColor(own.backgroundColor), bordersOf(own)];
  const align = (["left", "center", "right"] as const).find((each) => own.textAlign.endsWith(each));
  const valign = (["top", "middle", "bottom"] as const).find((each) => own.verticalAlign === each);
  return {
    font: {
      name: (text.fontFamily.split(",")[0] ?? "").trim().replace(/^["']|["']$/g, ""),
      size: Math.round(Number.parseFloat(text.fontSize) * 0.75),
      ...(Number(text.fontWeight) >= 600 && { bold: true }),
      ...(text.fontStyle === "italic" && { italic: true }),
    },
    ...(color && { color }),
    ...(decorations.includes("line-through") && { strike: true }),
    ...(decorations.includes("underline") && { underline: true }),
    ...(align && { align }),
    ...(valign && { valign }),
    ...(["pre-wrap", "pre-line", "break-spaces"].includes(own.whiteSpace) && { textwrap: true }),
    ...(bgcolor && bgcolor !== "#ffffff" && { bgcolor }),
    ...(Object.keys(border).length > 0 && { border }),
  };
}

function bordersOf(style: CSSStyleDeclaration): Borders {
  const borders: Borders = {};
  for (const side of SIDES) {
    const part = (name: string) => style.getPropertyValue(`border-${side}-${name}`);
    const [line, width] = [part("style"), Number.parseFloat(part("width"))];
    if (line === "none" || line === "hidden" || !(width > 0)) continue;
    const plain = width >= 2 ? "medium" : "thin";
    const named = ["double", "dotted", "dashed"].includes(line) ? (line as LineStyle) : plain;
    borders[side] = [named, hexColor(part("color")) ?? "#000000"];
  }
  return borders;
}

/** Undefined for a transparent colour. */
function hexColor(color: string): string | undefined {
  const rgb = /^rgba\(.*,\s*0\)$/.test(color) ? undefined : parseRgb(color);
  return rgb && `#${rgb.map((channel) => Math.round(channel).toString(16).padStart(2, "0")).join("")}`;
}
