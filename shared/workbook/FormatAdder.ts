import type { FormatMaker } from "./patchSheet.ts";
import { type Span, TextPatch } from "./TextPatch.ts";
import { XmlScanner } from "./XmlScanner.ts";
import { escapeXml } from "./xml.ts";

/**
 * The first number for a workbook's own number formats. Lower numbers belong to the formats that every program has
 * built in.
 */
const FIRST_OWN_PATTERN = 164;

/** Sets these attributes on the first element of this name. Its other attributes stay. */
function withAttributes(xml: string, element: string, attributes: Record<string, number>): string {
  const isOther = (name: string) => !(name in attributes);
  return xml.replace(new RegExp(`(<[^\\s:>]*:?${element})([^>]*>)`), (_, start: string, rest: string) => {
    const others = rest.replace(/\s(\w+)\s*=\s*("[^"]*"|'[^']*')/g, (whole, name) =>
      isOther(name) ? whole : "",
    );
    const own = Object.entries(attributes).map(([name, value]) => ` ${name}="${value}"`);
    return start + own.join("") + others;
  });
}

/** Adds cell formats to a workbook's styles. Existing formats keep their numbers, since cells refer to them. */
export class FormatAdder {
  readonly #text: string;
  readonly #prefix: string;
  /** Where each list in the styles, such as "cellXfs", stands in the text, by its element's name. */
  readonly #lists = new Map<string, Span>();
  /** Where each cell format stands in the XML text of the styles, in the order of the formats' numbers. */
  readonly #formats: Span[] = [];
  readonly #patterns = new Map([["General", 0]]);
  readonly #newPatterns: string[] = [];
  readonly #newFormats = new Map<string, string>();

  constructor(text: string) {
    this.#text = text;
    this.#prefix = /<([^\s:>?!]*:)?styleSheet/.exec(text)?.[1] ?? "";
    const open: { name: string; start: number }[] = [];
    const formats = this.#formats;
    const lists = this.#lists;
    const patterns = this.#patterns;
    new XmlScanner(text).scan({
      onOpen(name, { start, attributes }) {
        open.push({ name, start });
        const { formatCode, numFmtId } = attributes;
        if (name === "numFmt" && formatCode !== undefined) patterns.set(formatCode, Number(numFmtId));
      },
      onClose(name, { end }) {
        const span = { start: open.pop()?.start ?? 0, end };
        if (open.length === 1) lists.set(name, span);
        else if (name === "xf" && open.at(-1)?.name === "cellXfs") formats.push(span);
      },
      onText() {},
    });
  }

  readonly formatLike: FormatMaker = (format, { numberFormat, wrap }) => {
    const { start, end } = this.#formats[format] ?? { start: 0, end: 0 };
    let xf = this.#text.slice(start, end) || `<${this.#prefix}xf/>`;
    const needsWrap = wrap && !/\swrapText="(?:1|true)"/.test(xf);
    if (numberFormat === undefined && !needsWrap) return format;
    const key = `${format} ${needsWrap} ${numberFormat}`;
    const known = [...this.#newFormats.keys()].indexOf(key);
    if (known >= 0) return this.#formats.length + known;
    if (numberFormat !== undefined)
      xf = withAttributes(xf, "xf", { numFmtId: this.#patternNumber(numberFormat), applyNumberFormat: 1 });
    this.#newFormats.set(key, needsWrap ? this.#wrapping(xf) : xf);
    return this.#formats.length + this.#newFormats.size - 1;
  };

  #wrapping(format: string): string {
    const xf = withAttributes(format, "xf", { applyAlignment: 1 });
    if (xf.includes("alignment ")) return withAttributes(xf, "alignment", { wrapText: 1 });
    // `alignment` has to be the first element inside of a format.
    const content = `><${this.#prefix}alignment wrapText="1"/>`;
    return xf.replace(/\/?>/, (end) => (end === ">" ? content : `${content}</${this.#prefix}xf>`));
  }

  #patternNumber(pattern: string): number {
    const known = this.#patterns.get(pattern);
    if (known !== undefined) return known;
    const number = Math.max(FIRST_OWN_PATTERN - 1, ...this.#patterns.values()) + 1;
    this.#patterns.set(pattern, number);
    this.#newPatterns.push(
      `<${this.#prefix}numFmt numFmtId="${number}" formatCode="${escapeXml(pattern)}"/>`,
    );
    return number;
  }

  /** The new text of the styles; `undefined` if no format was added. */
  get result(): string | undefined {
    if (this.#newFormats.size === 0) return undefined;
    const patch = new TextPatch(this.#text);
    this.#extend(patch, "cellXfs", [...this.#newFormats.values()]);
    if (this.#lists.has("numFmts")) this.#extend(patch, "numFmts", this.#newPatterns);
    else if (this.#newPatterns.length > 0) {
      const [first] = [...this.#lists.values()];
      const list = `${this.#prefix}numFmts`;
      const patterns = this.#newPatterns.join("");
      patch.insert(first?.start ?? 0, `<${list} count="${this.#newPatterns.length}">${patterns}</${list}>`);
    }
    return patch.toString();
  }

  #extend(patch: TextPatch, name: string, items: string[]): void {
    const list = this.#lists.get(name);
    if (!list || items.length === 0) return;
    patch.append(list, items.join(""));
    const [tag = "", count = "0"] = /^<[^>]*?\scount="(\d+)"/.exec(patch.sourceOf(list)) ?? [];
    const end = list.start + tag.length - 1;
    if (tag) patch.replace({ start: end - count.length, end }, String(Number(count) + items.length));
  }
}
