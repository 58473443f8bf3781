import { raised } from "../raised.ts";
import { OfficePackage, type Relationship, UnreadableWorkbook } from "./OfficePackage.ts";
import { type ListFilter, readFilter } from "./readFilters.ts";
import { readSheet, type StoredCell, type StoredRow } from "./readSheet.ts";
import { type CellFormat, isDatePattern, readStyles } from "./readStyles.ts";
import { type Area, parseArea, shiftFormula } from "./references.ts";
import { XmlScanner } from "./XmlScanner.ts";
import { childOf, childrenOf, isOn, parseXml, type XmlElement } from "./xml.ts";

export interface Workbook {
  parts: OfficePackage;
  sheets: Worksheet[];
  names: DefinedName[];
  formats: CellFormat[];
  /** The shared texts, which cells name by their numbers. */
  texts: string[];
  /** Whether the file counts days from 1904 instead of 1900. `cellsOf` turns them into days from 1900. */
  date1904: boolean;
  /**
   * Whether a formula's result of 0 may be made up: many scripts write 0 for every formula, since they can't compute
   * it.
   */
  hasMadeUpZeros: boolean;
}

export interface DefinedName {
  name: string;
  formula: string;
  /** Set if the name is valid in a single sheet only. */
  sheet?: string;
}

export interface Worksheet {
  name: string;
  /** The name of the sheet's part in the file. */
  part: string;
  isHidden: boolean;
  rows: StoredRow[];
  /** The sheet's XML without its rows: above all its settings. */
  root: XmlElement;
  columns: ColumnSpan[];
  merges: Area[];
  /** How many rows and columns stay while the others scroll. */
  frozen: { rows: number; columns: number };
  relationships: Relationship[];
  tables: Table[];
  /** The sheet's own filter comes first, then those of its tables. */
  filters: ListFilter[];
}

export interface ColumnSpan {
  first: number;
  last: number;
  /** The width of the columns, in characters. */
  width?: number;
  isHidden: boolean;
  format?: number;
}

export interface Table extends Area {
  name: string;
  columns: string[];
  hasHeader: boolean;
  hasTotals: boolean;
}

export interface Cell {
  row: number;
  column: number;
  format: number;
  /** The cell's content, or the result that the file has for its formula. An error is a text such as "#N/A". */
  value?: string | number | boolean;
  /** The formula without its "=". */
  formula?: string;
  /** On the first cell of an array formula: the range that it fills. */
  array?: Area;
}

const WORKBOOK_PART = "officeDocument";
/** Finds the sheets of a file that does not list them. Some programs forget to. */
const UNLISTED_SHEET = /^xl\/worksheets\/sheet\d+\.xml$/i;
const byNumber = new Intl.Collator("en", { numeric: true }).compare;
/** A workbook counts its days from 1900 or from 1904. This many days lie between the two. */
export const DAYS_TO_1904 = 1462;

/**
 * Reads a workbook without its pictures and charts. Throws an `UnreadableWorkbook` if it can't be read. With
 * `marksLooks`, texts show what is struck out or raised in them: "~~8.60~~ 7.90¹".
 */
export async function readWorkbook(bytes: Uint8Array, marksLooks = false): Promise<Workbook> {
  const parts = await OfficePackage.open(bytes);
  try {
    return await readParts(parts, marksLooks);
  } catch (cause) {
    throw cause instanceof UnreadableWorkbook ? cause : new UnreadableWorkbook("damaged", cause);
  }
}

async function readParts(parts: OfficePackage, marksLooks: boolean): Promise<Workbook> {
  const main = targetOf(await parts.relationships(""), WORKBOOK_PART) ?? "xl/workbook.xml";
  const root = parseXml(await parts.text(main));
  const relationships = await parts.relationships(main);
  const textOf = async (type: string) => {
    const part = targetOf(relationships, type) ?? `xl/${type}.xml`;
    return parts.has(part) ? parts.text(part) : undefined;
  };

  const listed = childrenOf(childOf(root, "sheets"), "sheet").map(({ attributes }) => attributes);
  const sheets: Worksheet[] = [];
  for (const { name = "", id, state } of listed) {
    const relationship = relationships.find((each) => each.id === id);
    // Skips a sheet that is one large chart, and one that the file lists but doesn't contain.
    if (relationship?.type !== "worksheet" || !parts.has(relationship.target)) continue;
    const isHidden = state !== undefined && state !== "visible";
    sheets.push({ name, isHidden, ...(await readWorksheet(parts, relationship.target)) });
  }
  if (sheets.length === 0) {
    for (const part of parts.names.filter((name) => UNLISTED_SHEET.test(name)).sort(byNumber)) {
      const name = `工作表 ${sheets.length + 1}`;
      sheets.push({ name, isHidden: false, ...(await readWorksheet(parts, part)) });
    }
  }
  if (sheets.length === 0) throw new UnreadableWorkbook("damaged");

  const [styles, theme, texts] = [
    await textOf("styles"),
    await textOf("theme"),
    await textOf("sharedStrings"),
  ];
  const names = childrenOf(childOf(root, "definedNames"), "definedName")
    .filter(({ text }) => isComputable(text))
    .map(({ attributes, text }) => ({
      name: attributes.name ?? "",
      formula: text,
      sheet: listed[Number(attributes.localSheetId ?? -1)]?.name,
    }));
  const { calcId, fullCalcOnLoad } = childOf(root, "calcPr")?.attributes ?? {};
  return {
    parts,
    sheets,
    names,
    formats: styles ? readStyles(parseXml(styles), theme ? parseXml(theme) : undefined) : [],
    texts: texts ? readTexts(texts, marksLooks) : [],
    date1904: isOn(childOf(root, "workbookPr")?.attributes.date1904),
    // Scripts can't compute formulas, and many write 0 as the result. Files from Python libraries have this `calcId`,
    // and those from Java libraries have "true" where Excel writes "1".
    hasMadeUpZeros: calcId === "124519" || fullCalcOnLoad === "true" || !sheets.some(isCalculated),
  };
}

/** Whether a program has computed a formula of this sheet. Scripts only write 0 or nothing as a result. */
const isCalculated = ({ rows }: Worksheet) =>
  rows.some(({ cells }) =>
    cells.some(({ formula, type, value }) => formula && (type !== "n" || Number(value ?? 0) !== 0)),
  );

export function targetOf(relationships: Relationship[], type: string): string | undefined {
  return relationships.find((each) => each.type === type)?.target;
}

async function readWorksheet(
  parts: OfficePackage,
  part: string,
): Promise<Omit<Worksheet, "name" | "isHidden">> {
  const { rows, root } = readSheet(await parts.text(part));
  const relationships = await parts.relationships(part);
  const tables: Table[] = [];
  const filters = [readFilter(root)];
  for (const { type, target } of relationships) {
    if (type !== "table") continue;
    const table = parseXml(await parts.text(target));
    tables.push(readTable(table));
    filters.push(readFilter(table));
  }
  return {
    part,
    rows,
    root,
    relationships,
    tables,
    filters: filters.filter((filter) => filter !== undefined),
    frozen: readFrozen(root),
    columns: childrenOf(childOf(root, "cols"), "col").map(({ attributes }) => ({
      first: Number(attributes.min) - 1,
      last: Number(attributes.max) - 1,
      width: attributes.width === undefined ? undefined : Number(attributes.width),
      isHidden: isOn(attributes.hidden),
      format: attributes.style === undefined ? undefined : Number(attributes.style),
    })),
    merges: childrenOf(childOf(root, "mergeCells"), "mergeCell")
      .map(({ attributes }) => parseArea(attributes.ref ?? ""))
      .filter((area) => area !== undefined),
  };
}

function readFrozen(root: XmlElement): Worksheet["frozen"] {
  const views = childrenOf(childOf(root, "sheetViews"), "sheetView");
  const panes = views.map((view) => childOf(view, "pane")?.attributes);
  const frozen = panes.find((pane) => pane?.state?.startsWith("frozen"));
  return { rows: Number(frozen?.ySplit ?? 0), columns: Number(frozen?.xSplit ?? 0) };
}

function readTable(root: XmlElement): Table {
  const { displayName, name = "", ref = "", headerRowCount, totalsRowCount = "0" } = root.attributes;
  const area = parseArea(ref);
  if (!area) throw new Error(`A table without a range: ${name}`);
  const columns = childrenOf(childOf(root, "tableColumns"), "tableColumn");
  return {
    ...area,
    name: displayName ?? name,
    columns: columns.map(({ attributes }) => unescapeText(attributes.name ?? "")),
    hasHeader: headerRowCount !== "0",
    hasTotals: totalsRowCount !== "0",
  };
}

/** Reads the shared texts, without the small phonetic readings that can stand over Chinese characters. */
function readTexts(part: string, marksLooks: boolean): string[] {
  const texts: string[] = [];
  let text = "";
  let [isStruck, isRaised] = [false, false];
  let isText = false;
  let isReading = false;
  new XmlScanner(part).scan({
    onOpen(name, tag) {
      if (name === "si") text = "";
      else if (name === "rPh") isReading = true;
      else if (name === "t") {
        isText = !isReading;
        // Words that are struck out together may be stored in pieces with different fonts. No "~~" is left between such
        // pieces.
        if (isStruck) text = text.endsWith("~~") ? text.slice(0, -2) : `${text}~~`;
      } else if (marksLooks && name === "strike") isStruck = isOn(tag.attribute("val") ?? "1");
      else if (marksLooks && name === "vertAlign") isRaised = tag.attribute("val") === "superscript";
    },
    onClose(name) {
      if (name === "si") texts.push(unescapeText(text));
      else if (name === "rPh") isReading = false;
      else if (name === "t") {
        isText = false;
        if (isStruck) text += "~~";
        isStruck = isRaised = false;
      }
    },
    onText(piece) {
      if (isText) text += isRaised ? raised(piece) : piece;
    },
  });
  return texts;
}

/** Restores characters that XML doesn't allow, and that are written as "_x000B_". */
export function unescapeText(text: string): string {
  return text.includes("_x")
    ? text.replace(/_x([\da-f]{4})_/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    : text;
}

/** The cells of a sheet. Each has its full formula, even if the file has it only once for several cells. */
export function* cellsOf({ texts, formats, date1904 }: Workbook, { rows }: Worksheet): Generator<Cell> {
  const isDay = formats.map(({ numberFormat }) => date1904 && isDatePattern(numberFormat));
  const masters = new Map<string, { formula: string; row: number; column: number }>();
  for (const { row, cells } of rows) {
    for (const { column, formula } of cells) {
      if (formula?.shared !== undefined && formula.text)
        masters.set(formula.shared, { formula: formula.text, row, column });
    }
  }
  for (const { row, cells } of rows) {
    for (const cell of cells) {
      const { column, format, formula } = cell;
      const value = readValue(cell, texts);
      const read: Cell = { row, column, format, value };
      if (isDay[format] && typeof value === "number") read.value = value + DAYS_TO_1904;
      const master = formula?.text ? undefined : masters.get(formula?.shared ?? "");
      // The cells of a data table count as plain values. Only the program that made the table can compute them.
      if (formula && formula.kind !== "dataTable") {
        read.formula = master
          ? shiftFormula(master.formula, row - master.row, column - master.column)
          : formula.text || undefined;
        if (formula.kind === "array") read.array = parseArea(formula.ref ?? "");
        if (read.formula && !isComputable(read.formula)) {
          read.value ??= `=${read.formula.slice(0, LONGEST_FORMULA)}`;
          delete read.formula;
        }
      }
      yield read;
    }
  }
}

const LONGEST_FORMULA = 8192;
const DEEPEST_NESTING = 64;

/**
 * Whether a formula keeps within Excel's own limits. A file can contain one beyond them, and code that reads it might
 * never finish.
 */
function isComputable(formula: string): boolean {
  if (formula.length > LONGEST_FORMULA) return false;
  let depth = 0;
  for (const [bracket] of formula.matchAll(/"[^"]*"|[()]/g)) {
    if (bracket === "(" && ++depth > DEEPEST_NESTING) return false;
    if (bracket === ")") depth--;
  }
  return true;
}

function readValue({ value, type }: StoredCell, texts: string[]): Cell["value"] {
  if (value === undefined || (value === "" && type !== "str" && type !== "inlineStr")) return undefined;
  if (type === "s") return texts[Number(value)] ?? value;
  if (type === "b") return isOn(value);
  if (type === "n") return Number(value);
  return type === "d" ? dayNumber(value) : unescapeText(value);
}

/**
 * A date that is written as a text, as a number of days. Some programs store dates so; everywhere else they are
 * numbers.
 */
export function dayNumber(date: string): number {
  return (
    Date.parse(/T.*(Z|[-+]\d\d:?\d\d)$/.test(date) || !date.includes("T") ? date : `${date}Z`) / 86_400_000 +
    25_569
  );
}
