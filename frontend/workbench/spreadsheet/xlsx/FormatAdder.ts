import { SaxesParser } from "saxes";
import type { FormatMaker } from "./patchSheet.ts";
import { type Span, TextPatch } from "./TextPatch.ts";
import { escapeXml, localName } from "./xml.ts";

/** Lower numbers belong to the patterns that every program knows. */
const FIRST_OWN_PATTERN = 164;

/** Adds cell formats to a workbook's styles. Those that are there keep their numbers. */
export class FormatAdder {
  readonly #text: string;
  readonly #prefix: string;
  /** The lists of the part by their names. */
  readonly #lists = new Map<string, Span>();
  /** The cell formats in their order. */
  readonly #formats: Span[] = [];
  readonly #patterns = new Map<string, number>();
  readonly #newPatterns: string[] = [];
  readonly #newFormats = new Map<string, string>();

  constructor(text: string) {
    this.#text = text;
    this.#prefix = /<([^\s:>?!]*:)?styleSheet/.exec(text)?.[1] ?? "";
    const open: { name: string; start: number }[] = [];
    const parser = new SaxesParser({ xmlns: false, position: false });
    parser.on("opentag", (tag) => {
      const name = localName(tag.name);
      open.push({ name, start: text.lastIndexOf("<", parser.position - 1) });
      const { formatCode, numFmtId } = tag.attributes;
      if (name === "numFmt" && formatCode !== undefined) this.#patterns.set(formatCode, Number(numFmtId));
    });
    parser.on("closetag", () => {
      const { name = "", start = 0 } = open.pop() ?? {};
      const span = { start, end: parser.position };
      if (open.length === 1) this.#lists.set(name, span);
      else if (name === "xf" && open.at(-1)?.name === "cellXfs") this.#formats.push(span);
    });
    parser.write(text).close();
  }

  readonly formatLike: FormatMaker = (format, numberFormat) => {
    const { start, end } = this.#formats[format] ?? { start: 0, end: 0 };
    const like = this.#text.slice(start, end) || `<${this.#prefix}xf/>`;
    const xf = like
      .replace(/\s(numFmtId|applyNumberFormat)="[^"]*"/g, "")
      .replace(/xf(?=[\s/>])/, `xf numFmtId="${this.#patternNumber(numberFormat)}" applyNumberFormat="1"`);
    const keys = [...this.#newFormats.keys()];
    const key = `${format} ${numberFormat}`;
    this.#newFormats.set(key, xf);
    return this.#formats.length + (keys.includes(key) ? keys.indexOf(key) : keys.length);
  };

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

  /** Nothing when no format was asked for. */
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
