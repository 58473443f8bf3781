import { formatAddress } from "./address.ts";
import { readSheet, type StoredCell, type StoredRow, type StoredSheet } from "./readSheet.ts";
import { type Area, formatArea, parseArea, shiftFormula, without } from "./references.ts";
import { TextPatch } from "./TextPatch.ts";
import { childOf, childrenOf, escapeXml } from "./xml.ts";

/** The new content of a cell. */
export interface CellEdit {
  row: number;
  column: number;
  /** If absent, a formula is computed by the next program that opens the file, and any other cell becomes empty. */
  value?: string | number | boolean;
  /** The formula without its "=". */
  formula?: string;
  /** For an array formula, the cells that it fills. */
  fills?: Area;
  /** Whether the formula stays as the file has it, and only its result changes. */
  keepsFormula?: boolean;
  /** The number format that comes with the content, as when somebody types a date or a percentage. */
  numberFormat?: string;
  /** Whether the link on this cell is removed. */
  dropsLink?: boolean;
}

/** What a cell's new content needs of its format. */
export interface FormatNeeds {
  numberFormat?: string;
  /** Set for a text of several lines. Without it, every program shows them as one line. */
  wrap: boolean;
}

/** Returns the number of a cell format that is like the given one, but meets these needs. */
export type FormatMaker = (format: number, needs: FormatNeeds) => number;

/**
 * Writes the edits into a worksheet's XML. Everything outside of the edited cells stays as it is. A new text is written
 * into its cell and not into the workbook's shared texts, which other cells may use.
 */
export function patchSheet(
  text: string,
  edits: readonly CellEdit[],
  formatLike: FormatMaker,
): { text: string; hasOtherFormulaCells: boolean } {
  const patch = new SheetPatch(text, formatLike);
  const patched = patch.apply(edits.toSorted((a, b) => a.row - b.row || a.column - b.column));
  return { text: patched, hasOtherFormulaCells: patch.hasOtherFormulaCells };
}

type NewContent = Omit<CellEdit, "row" | "column">;

/** Whether the edit's value is only the result of a formula. */
export const isFormula = (edit: NewContent) => edit.keepsFormula === true || edit.formula !== undefined;

/** Whether the edit is a text of several lines, and not the result of a formula. */
export const hasLines = (edit: NewContent) => !isFormula(edit) && /\n/.test(String(edit.value));

const keyOf = (row: number, column: number) => `${row}_${column}`;

class SheetPatch {
  readonly #patch: TextPatch;
  readonly #formatLike: FormatMaker;
  readonly #sheet: StoredSheet;
  /** The namespace prefix of this file's elements, such as "x:"; empty in most files. */
  readonly #prefix: string;
  #ownFormulas = new Map<string, string>();
  /**
   * Whether a cell without a formula has got one, or a cell has lost its formula. The workbook's list of formulas is
   * then wrong.
   */
  hasOtherFormulaCells = false;

  constructor(text: string, formatLike: FormatMaker) {
    this.#patch = new TextPatch(text);
    this.#formatLike = formatLike;
    this.#sheet = readSheet(text);
    this.#prefix = /^<([^\s:>]*:)?/.exec(text.slice(this.#sheet.data.start))?.[1] ?? "";
  }

  apply(edits: readonly CellEdit[]): string {
    this.#ownFormulas = separateFormulas(this.#sheet.rows, edits);
    this.#widenDimension(edits);
    this.#patchRows(Map.groupBy(edits, ({ row }) => row));
    this.#patchFollowers(new Set(edits.map(({ row, column }) => keyOf(row, column))));
    this.#dropLinks(edits.filter(({ dropsLink }) => dropsLink));
    return this.#patch.toString();
  }

  #patchRows(editsByRow: Map<number, CellEdit[]>): void {
    const { rows, data } = this.#sheet;
    let at = 0;
    let last = "";
    for (const [row, edits] of editsByRow) {
      while ((rows[at]?.row ?? row) < row) at++;
      const next = rows[at];
      if (next?.row === row) {
        this.#patchRow(next, edits);
        continue;
      }
      const cells = edits.map((edit) => this.#cell(edit, undefined, this.#columnFormat(edit))).join("");
      const text = cells && this.#element("row", cells, ` r="${row + 1}"`);
      if (next) this.#patch.insert(next.start, text);
      else last += text;
    }
    if (last) this.#patch.append(data, last);
  }

  #patchRow(row: StoredRow, edits: CellEdit[]): void {
    let last = "";
    for (const edit of edits) {
      const next = row.cells.find(({ column }) => column >= edit.column);
      if (next?.column === edit.column) {
        this.#patch.replace(next, this.#cell(edit, next, next.format));
        continue;
      }
      const cell = this.#cell(edit, undefined, row.format ?? this.#columnFormat(edit));
      if (next) this.#patch.insert(next.start, cell);
      else last += cell;
    }
    if (last) this.#patch.append(row, last);
  }

  /** The format of the cell's column, for a cell that the file does not contain yet. */
  #columnFormat({ column }: CellEdit): number {
    const columns = childrenOf(childOf(this.#sheet.root, "cols"), "col");
    const { style = "0" } =
      columns.find(({ attributes: { min, max } }) => Number(min) <= column + 1 && column < Number(max))
        ?.attributes ?? {};
    return Number(style);
  }

  #cell({ row, column, ...edit }: CellEdit, stored: StoredCell | undefined, format: number): string {
    const { value, numberFormat } = edit;
    const wrap = hasLines(edit);
    const needsFormat = numberFormat !== undefined || wrap;
    const style = needsFormat ? this.#formatLike(format, { numberFormat, wrap }) : format;
    let attributes = ` r="${formatAddress(column, row)}"${style ? ` s="${style}"` : ""}`;
    let formula = "";
    if (edit.keepsFormula && stored) {
      formula = this.#formulaOf(row, stored);
      // The attribute `cm` lets an array formula fill as many cells as its result needs.
      attributes += /^<[^>]*?(\scm="\d+")/.exec(this.#patch.sourceOf(stored))?.[1] ?? "";
    } else if (edit.formula !== undefined) {
      const kind = edit.fills ? ` t="array" ref="${formatArea(edit.fills)}"` : "";
      formula = this.#element("f", escapeXml(edit.formula), kind);
    }
    if (Boolean(stored?.formula) !== (formula !== "")) this.hasOtherFormulaCells = true;
    if (typeof value === "string" && !formula) {
      const text = this.#element("t", escapeText(value), ' xml:space="preserve"');
      return this.#element("c", this.#element("is", text), `${attributes} t="inlineStr"`);
    }
    if (value === undefined) {
      if (formula) return this.#element("c", formula, attributes);
      return style ? `<${this.#prefix}c${attributes}/>` : "";
    }
    const type = { string: ' t="str"', boolean: ' t="b"', number: "" }[typeof value as "string"];
    const result = typeof value === "string" ? escapeText(value) : String(Number(value));
    return this.#element("c", formula + this.#element("v", result), attributes + type);
  }

  #element(name: string, content: string, attributes = ""): string {
    return `<${this.#prefix}${name}${attributes}>${content}</${this.#prefix}${name}>`;
  }

  /**
   * The cell's formula element as the file has it. If it shared the formula of a cell that has changed, it gets the
   * full formula.
   */
  #formulaOf(row: number, cell: StoredCell): string {
    const own = this.#ownFormulas.get(keyOf(row, cell.column));
    return own === undefined
      ? formulaElement(this.#patch.sourceOf(cell))
      : this.#element("f", escapeXml(own));
  }

  /**
   * Cells that shared the formula of a changed cell get the full formula. Those that are edited themselves have been
   * written already.
   */
  #patchFollowers(edited: ReadonlySet<string>): void {
    for (const { row, cells } of this.#ownFormulas.size > 0 ? this.#sheet.rows : []) {
      for (const cell of cells) {
        const key = keyOf(row, cell.column);
        if (!this.#ownFormulas.has(key) || edited.has(key)) continue;
        const source = this.#patch.sourceOf(cell);
        this.#patch.replace(
          cell,
          source.replace(formulaElement(source), () => this.#formulaOf(row, cell)),
        );
      }
    }
  }

  /**
   * Removes the links from these cells. A sheet lists its links behind its cells, each with the cell or area that it
   * covers.
   */
  #dropLinks(edits: readonly CellEdit[]): void {
    if (edits.length === 0) return;
    const { end } = this.#sheet.data;
    const tail = this.#patch.sourceOf({ start: end, end: Number.POSITIVE_INFINITY });
    const list = /<((?:[^\s:>]*:)?hyperlinks)>([\s\S]*?)<\/\1\s*>/.exec(tail);
    if (!list) return;
    const [source, , links = ""] = list;
    const kept = links.replace(/<[^/][^>]*?(?:\/>|>\s*<\/[^>]*>)/g, (link) => {
      const [, before = "", ref = "", after = ""] = /^([\s\S]*?\sref=")([^"]*)([\s\S]*)$/.exec(link) ?? [];
      const area = parseArea(ref);
      const rest = edits.reduce(
        (areas, cell) => areas.flatMap((each) => without(each, cell)),
        area ? [area] : [],
      );
      return rest.length === 1 && rest[0] === area
        ? link
        : rest.map((each) => before + formatArea(each) + after).join("");
    });
    const span = { start: end + list.index, end: end + list.index + source.length };
    this.#patch.replace(span, kept.trim() && source.replace(links, () => kept));
  }

  #widenDimension(edits: readonly CellEdit[]): void {
    const head = this.#patch.sourceOf({ start: 0, end: this.#sheet.data.start });
    const [tag, before = "", ref = ""] = /(<(?:[^\s:>]*:)?dimension\s[^>]*?ref=")([^"]*)/.exec(head) ?? [];
    const area = parseArea(ref);
    if (!tag || !area) return;
    for (const { row, column } of edits) {
      area.top = Math.min(area.top, row);
      area.bottom = Math.max(area.bottom, row);
      area.left = Math.min(area.left, column);
      area.right = Math.max(area.right, column);
    }
    const start = head.indexOf(tag) + before.length;
    const widened = formatArea(area);
    if (widened !== ref) this.#patch.replace({ start, end: start + ref.length }, widened);
  }
}

function formulaElement(cell: string): string {
  return /<([^\s:>]*:)?f(?:\s[^>]*?)?(?:\/>|>[\s\S]*?<\/[^>]*>)/.exec(cell)?.[0] ?? "";
}

/**
 * Only the first cell of a shared formula contains its text. If that cell gets another content, this gives the full
 * formula for each of the others.
 */
function separateFormulas(rows: StoredRow[], edits: readonly CellEdit[]): Map<string, string> {
  const replaced = new Set(
    edits.filter((edit) => !edit.keepsFormula).map(({ row, column }) => keyOf(row, column)),
  );
  const masters = new Map<string, { text: string; row: number; column: number }>();
  const own = new Map<string, string>();
  for (const { row, cells } of rows) {
    for (const { column, formula } of cells) {
      if (formula?.shared === undefined) continue;
      const master = masters.get(formula.shared);
      if (formula.text && replaced.has(keyOf(row, column)))
        masters.set(formula.shared, { text: formula.text, row, column });
      else if (master && !formula.text)
        own.set(keyOf(row, column), shiftFormula(master.text, row - master.row, column - master.column));
    }
  }
  return own;
}

/**
 * Writes characters that XML doesn't allow as "_x000B_". The "_" of a text that already looks like this is encoded as
 * well, so that the text is read back unchanged.
 */
function escapeText(text: string): string {
  const code = (sign: string) => `_x${sign.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}_`;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
  return escapeXml(text.replace(/[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|_(?=x[\da-f]{4}_)/gi, code));
}
