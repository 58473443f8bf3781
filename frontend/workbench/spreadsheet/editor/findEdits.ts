import type { ICellData, IStyleData } from "@univerjs/core";
import { type CellPlace, Dependents, type FormulaCell } from "../../../../shared/workbook/Dependents.ts";
import { isReadable, toFileFormula } from "../../../../shared/workbook/formulaNames.ts";
import type { LockedArea, LockedReason, Protection } from "../../../../shared/workbook/lockedCells.ts";
import type { CellEdit } from "../../../../shared/workbook/patchSheet.ts";
import { isDatePattern } from "../../../../shared/workbook/readStyles.ts";
import { DAYS_TO_1904, type Workbook } from "../../../../shared/workbook/readWorkbook.ts";
import { type Area, cellsIn, contains, isOneCell } from "../../../../shared/workbook/references.ts";
import { isAddressOf, linkOf } from "./linkedText.ts";
import { BOOLEAN, type Cells, FILTERS, NUMBER, type Snapshot } from "./toEditorSnapshot.ts";

/** What is needed of a workbook once its cells are in the editor. */
export interface WorkbookOutline extends Pick<Workbook, "names" | "date1904"> {
  /** The place of a sheet in this list is its id in the editor. */
  sheets: (Pick<Workbook["sheets"][number], "name" | "part" | "tables"> & {
    locked: LockedArea[];
    protection?: Protection;
    /** The rows that are hidden in the file, whatever the editor hides or shows by now. */
    hiddenRows: number[];
  })[];
}

/** The workbook as the editor holds it at one moment. */
export interface EditedWorkbook {
  content: Snapshot;
  /** Whether all formulas of the workbook are computed. */
  isComputed: boolean;
  /** The cells that each array formula fills, by the ids of the sheets. */
  arrays: Record<string, Area[]>;
}

interface Content {
  value?: string | number | boolean;
  /** Begins with "=". */
  formula?: string;
}

interface EditorFormula extends FormulaCell {
  sheetId: string;
  /** The cell as the editor has it now. `before` is the cell as the file has it. */
  now: ICellData;
  before?: ICellData;
  isEdited: boolean;
}

/**
 * Whether a result can be written into the file. An error cannot: the next program computes the formula itself, and may
 * know more functions and other files. Nor can "######", which the editor gives for a number format that it does not
 * know.
 */
function isResult(value: Content["value"]): boolean {
  return value !== undefined && !(typeof value === "string" && /^#[A-Z0/]+[!?A]$|######/.test(value));
}

/**
 * Formulas for which the editor gives another result than the programs in which the file is opened next. These have to
 * compute them.
 */
const COMPUTED_OTHERWISE = /\b(DOLLAR|PROPER|SECOND|WORKDAY\.INTL)\(|DBNum|通用格式/i;

/** The value and the formula of a cell. The editor leaves no cell at all where one was moved away. */
function contentOf(cell: ICellData | null | undefined): Content {
  const { v, t, f, p } = cell ?? {};
  let value: Content["value"];
  // A text with formatted parts is a small document (`p`), which ends with a line break.
  if (p?.body) value = p.body.dataStream.replace(/\r\n$/, "").replaceAll("\r", "\n");
  else if (v === undefined || v === null) value = undefined;
  else if (t === BOOLEAN) value = v === 1 || v === true || v === "1";
  else value = t === NUMBER ? Number(v) : v;
  return { value: value === "" ? undefined : value, formula: f || undefined };
}

export function styleOf({ styles }: Snapshot, cell: ICellData | undefined): IStyleData | undefined {
  return (typeof cell?.s === "string" ? styles[cell.s] : cell?.s) ?? undefined;
}

export function patternOf(snapshot: Snapshot, cell: ICellData | undefined): string | undefined {
  return styleOf(snapshot, cell)?.n?.pattern;
}

/** Every place where `before` or `after` has a cell, with both cells. */
export function* pairsOf(
  before: Cells,
  after: Cells,
): Generator<[row: number, column: number, before: ICellData | undefined, after: ICellData | undefined]> {
  const rows = new Set([...Object.keys(before), ...Object.keys(after)]);
  for (const key of rows) {
    const row = Number(key);
    const old = before[row] ?? {};
    const now = after[row] ?? {};
    for (const column in now) yield [row, Number(column), old[Number(column)], now[Number(column)]];
    for (const column in old)
      if (!(column in now)) yield [row, Number(column), old[Number(column)], undefined];
  }
}

/** Whether two cells have the same formula, or the same value if neither has one. Results do not count. */
export function isSame(before: ICellData | undefined, after: ICellData | undefined): boolean {
  const was = contentOf(before);
  const is = contentOf(after);
  return was.formula === is.formula && (is.formula !== undefined || was.value === is.value);
}

/** Whether the editor hides other rows than the file. Totals of visible rows then have other results, too. */
function hidesOtherRows({ sheets }: WorkbookOutline, { sheets: shown, resources }: Snapshot): boolean {
  const filters = JSON.parse(resources?.find(({ name }) => name === FILTERS)?.data || "{}");
  return sheets.some(({ hiddenRows }, id) => {
    const hidden = Object.entries(shown[id]?.rowData ?? {}).flatMap(([row, { hd }]) =>
      hd ? [Number(row)] : [],
    );
    const now = new Set([...hidden, ...(filters[id]?.cachedFilteredOut ?? [])]);
    return now.size !== hiddenRows.length || hiddenRows.some((row) => !now.has(row));
  });
}

const COUNTS_SHOWN_ROWS = /\b(SUBTOTAL|AGGREGATE)\(/i;

/**
 * Whether a change removes the link from a cell. If the cell shows the link's own address, any new text does. If it
 * shows another text, that can be reworded and the link stays.
 */
function losesLink(before: ICellData | undefined, now: ICellData | undefined): boolean | undefined {
  const link = linkOf(before);
  if (link === undefined) return undefined;
  const isCleared = !now?.f && contentOf(now).value === undefined;
  const hasAnother = linkOf(now) !== undefined && linkOf(now) !== link;
  return isCleared || hasAnother || isAddressOf(String(contentOf(before).value), link);
}

/**
 * What the user has changed since `base`, with the new results of the formulas that depend on it. The keys are the
 * names of the sheets' parts in the file.
 */
export function findEdits(
  workbook: WorkbookOutline,
  base: Snapshot,
  { content: current, isComputed, arrays }: EditedWorkbook,
): Map<string, CellEdit[]> {
  const edits = new Map<string, CellEdit[]>();
  const formulas: EditorFormula[] = [];
  const changed: CellPlace[] = [];
  const addEdit = (sheetId: string, edit: CellEdit) => {
    const part = workbook.sheets[Number(sheetId)]?.part ?? "";
    const known = edits.get(part);
    if (known) known.push(edit);
    else edits.set(part, [edit]);
  };
  const fileValue = (cell: ICellData | undefined) => {
    const { value } = contentOf(cell);
    const isDay = workbook.date1904 && isDatePattern(patternOf(current, cell) ?? "");
    return isDay && typeof value === "number" ? value - DAYS_TO_1904 : value;
  };
  /** The result that a formula has in this cell. An empty text is a result, too. */
  const resultIn = (cell: ICellData | undefined) => (cell?.v === "" ? "" : fileValue(cell));
  const newPattern = (before: ICellData | undefined, now: ICellData | undefined) => {
    const pattern = patternOf(current, now);
    return pattern === patternOf(base, before) ? undefined : (pattern ?? "General");
  };

  for (const [at, { name: sheet, locked }] of workbook.sheets.entries()) {
    const sheetId = String(at);
    const cells = (snapshot: Snapshot) => snapshot.sheets[sheetId]?.cellData ?? {};
    const wideArrays = (arrays[sheetId] ?? []).filter((area) => !isOneCell(area));
    for (const [row, column, before, now] of pairsOf(cells(base), cells(current))) {
      const isLocked = (reason?: LockedReason) =>
        locked.find((area) => (!reason || area.reason === reason) && contains(area, row, column));
      // The cells that an array formula fills are written together with the formula.
      const isFilled = !now?.f && wideArrays.some((area) => contains(area, row, column));
      const isEdited = !isFilled && !isSame(before, now) && !isLocked();
      const place = { sheet, row, column };
      if (isEdited) changed.push(place);
      if (now?.f && isEdited && !isReadable(now.f)) addEdit(sheetId, { row, column, value: now.f });
      else if (now?.f) {
        const formula = now.f.slice(1);
        const isOwn = ({ top, left }: Area) => top === row && left === column;
        const fills = isLocked("arrayFormula") ?? (isEdited ? arrays[sheetId]?.find(isOwn) : undefined);
        formulas.push({ ...place, formula, fills, sheetId, before, now, isEdited });
      } else if (isEdited) {
        const value = fileValue(now);
        const dropsLink = losesLink(before, now);
        addEdit(sheetId, { row, column, value, numberFormat: newPattern(before, now), dropsLink });
      }
    }
  }
  // Scripts write formulas without results, and programs that don't calculate show them as empty cells. So every save
  // adds the missing results.
  const lacksResult = ({ fills, before, isEdited }: EditorFormula) =>
    isEdited || (!fills && (before?.v ?? null) === null);
  const unfinished = formulas.filter(lacksResult);
  if (changed.length + unfinished.length === 0) return edits;

  const dependents = new Dependents(formulas, workbook);
  const affected = dependents.of(changed);
  for (const formula of unfinished) affected.add(formula);
  // An array formula has a result in each cell of its range.
  const resultsOf = ({ sheetId, row, column, fills }: EditorFormula) =>
    (fills ? [...cellsIn(fills)] : [{ row, column }]).map((cell) => ({
      ...cell,
      value: resultIn(current.sheets[sheetId]?.cellData?.[cell.row]?.[cell.column]),
    }));
  const countsOtherRows = hidesOtherRows(workbook, current);
  const isKnown = (formula: EditorFormula) =>
    isComputed &&
    !COMPUTED_OTHERWISE.test(formula.formula) &&
    !(countsOtherRows && COUNTS_SHOWN_ROWS.test(formula.formula)) &&
    resultsOf(formula).every(({ value }) => isResult(value));
  const unknown = new Set([...affected].filter((formula) => !isKnown(formula)));
  for (const formula of dependents.of(unknown)) unknown.add(formula);
  for (const formula of affected) {
    const { sheetId, before, now, isEdited, fills } = formula;
    for (const { row, column, value: result } of resultsOf(formula)) {
      const value = unknown.has(formula) ? undefined : result;
      const isOwn = row === formula.row && column === formula.column;
      if (isEdited && isOwn) {
        const numberFormat = newPattern(before, now);
        const dropsLink = losesLink(before, now);
        const text = toFileFormula(formula.formula);
        addEdit(sheetId, { row, column, formula: text, fills, value, numberFormat, dropsLink });
      } else if (fills || value !== resultIn(before))
        addEdit(sheetId, { row, column, keepsFormula: isOwn, value });
    }
  }
  return edits;
}
