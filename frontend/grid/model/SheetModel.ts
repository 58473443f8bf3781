import { cellKey, type StoredRow, type ViewRow } from "../cells/address.ts";
import { CellRange, indexesOf } from "../cells/CellRange.ts";
import { formatText } from "../cells/formats.ts";
import { History } from "../cells/History.ts";
import type { Merges } from "../cells/Merges.ts";
import type { Results } from "../cells/Rows.ts";
import { RowView } from "../cells/RowView.ts";
import { validationError } from "../cells/validator.ts";
import { FormulaResults } from "../formula/FormulaResults.ts";
import type { SheetLayout } from "../layout/SheetLayout.ts";
import { completeSettings, type FullStyle, type GridSettings, type SettingsOptions } from "../settings.ts";
import type { Cell, CellStyle, GridSheetData, Hyperlink } from "../sheetRecord.ts";
import {
  emptyContent,
  forkContent,
  growContent,
  isSameContent,
  loadRecord,
  type SheetContent,
  toRecord,
  withSpan,
} from "./SheetContent.ts";
import { Viewport } from "./Viewport.ts";

export interface CellPlace {
  ri: ViewRow;
  ci: number;
}

/** The active cell, and the range around it. */
export interface SelectionState extends CellPlace {
  range: CellRange;
}

type Mutation = (content: SheetContent) => void;

/** A text that is being typed. The sheet shows it, but it becomes an undo step only when the edit is finished. */
interface Draft {
  row: StoredRow;
  ci: number;
  text: string;
}

/**
 * One sheet: its content with the undo history, its selection and its viewport. The editing operations are functions
 * over it, in this folder. The model accepts changes in read mode, too; `view/commands.ts` refuses them.
 */
export class SheetModel {
  name: string;
  readonly settings: GridSettings;
  readonly viewport: Viewport;
  selector: SelectionState = { ri: 0, ci: 0, range: new CellRange(0, 0) };
  /** The cells that were last copied or cut in this grid, or picked up with the format brush. */
  clipboard: { range: CellRange; kind: "copy" | "cut" | "format" } | undefined;
  /** Called after every change but the quiet ones, such as loading. The grid then fires its `change` event. */
  change: () => void = () => {};

  readonly #history = new History<SheetContent>();
  #settled: SheetContent;
  /** What the sheet shows: `#settled` and, during an edit, the text that is being typed. */
  #shown: SheetContent;
  #draft: Draft | undefined;
  #formulas: FormulaResults | undefined;
  /** How far the user has extended the sheet by scrolling to its end. Undo leaves these empty rows and columns. */
  #extent = { rows: 0, cols: 0 };

  constructor(name = "sheet", options?: SettingsOptions) {
    this.name = name;
    this.settings = completeSettings(options);
    this.#settled = emptyContent(this.settings);
    this.#shown = this.#settled;
    this.viewport = new Viewport(this.settings, () => this.#shown);
  }

  get content(): Readonly<SheetContent> {
    return this.#shown;
  }

  get layout(): SheetLayout {
    return this.viewport.layout;
  }

  /** The merged areas at the rows where a sorted sheet shows them. */
  get merges(): Merges {
    return this.#shown.rowView.shownMerges(this.#shown.merges);
  }

  get formulas(): FormulaResults {
    const { rows } = this.#shown;
    if (!this.#formulas?.isFor(rows)) this.#formulas = new FormulaResults(rows);
    return this.#formulas;
  }

  /** Loads those parts of a sheet that the record has. This makes no undo step and fires no event. */
  setData(record: Partial<GridSheetData>): this {
    this.name = record.name || this.name;
    this.#draft = undefined;
    this.changeQuietly((content) => {
      loadRecord(content, record, this.settings);
      content.rowView = RowView.of(content.autoFilter, this.formulas.inTime());
    });
    if (record.autofilter) this.scrollToFilterHeader();
    return this;
  }

  getData(): GridSheetData {
    return toRecord(this.name, this.#shown);
  }

  getDataRowIndex(ri: ViewRow): StoredRow {
    return this.#shown.rowView.stored(ri);
  }

  /** The rows of a range that the filter lets the user see. Commands act on these alone. */
  visibleRows(range: CellRange): ViewRow[] {
    return indexesOf(range.span("row")).filter((ri) => !this.#shown.rowView.isFilteredOut(ri));
  }

  /** The merged area that holds the cell, or the cell alone. */
  areaAt(ri: ViewRow, ci: number): CellRange {
    return this.merges.getFirstIncludes(ri, ci) ?? new CellRange(ri, ci);
  }

  /** The cell that holds the text at the active position: in a merged area, its first cell. */
  get activeCell(): CellPlace {
    const { firstRow, firstCol } = this.areaAt(this.selector.ri, this.selector.ci);
    return { ri: firstRow, ci: firstCol };
  }

  getCell(ri: ViewRow, ci: number): Readonly<Cell> | undefined {
    const row = this.getDataRowIndex(ri);
    const cell = this.#shown.rows.getCell(row, ci);
    const area = this.#shown.merges.getFirstIncludes(row, ci);
    return area?.firstRow === row && area.firstCol === ci ? withSpan(cell, area) : cell;
  }

  getCellTextOrDefault(ri: ViewRow, ci: number): string {
    return this.#shown.rows.getText(this.getDataRowIndex(ri), ci);
  }

  /**
   * Returns a function for the text that a cell shows: its own or its formula's result, in the cell's number format.
   * Valid until a cell changes.
   */
  shownTexts(): (row: StoredRow, ci: number) => string {
    const { rows, styles } = this.#shown;
    const results = this.formulas.inTime();
    return (row, ci) => {
      const { format } = styles.complete(rows.getCell(row, ci)?.style);
      return formatText(results.cellRender(row, ci), format);
    };
  }

  getCellStyle(ri: ViewRow, ci: number): CellStyle | undefined {
    return this.#shown.styles.own(this.#storedCell(ri, ci)?.style);
  }

  getCellStyleOrDefault(ri: ViewRow, ci: number): FullStyle {
    return this.#shown.styles.complete(this.#storedCell(ri, ci)?.style);
  }

  getSelectedCellStyle(): FullStyle {
    const { ri, ci } = this.activeCell;
    return this.getCellStyleOrDefault(ri, ci);
  }

  canEditCell(ri: ViewRow, ci: number): boolean {
    return this.#storedCell(ri, ci)?.editable ?? !this.#shown.sheetProtection;
  }

  getHyperlink(ri: ViewRow, ci: number): Hyperlink | undefined {
    const { hyperlinks } = this.#shown;
    return hyperlinks.size > 0 ? hyperlinks.get(cellKey(this.getDataRowIndex(ri), ci)) : undefined;
  }

  getValidationError(ri: ViewRow, ci: number): string | undefined {
    const validation = this.#shown.validations.at(this.getDataRowIndex(ri), ci);
    return validation && validationError(validation.validator, this.getCellTextOrDefault(ri, ci));
  }

  /** "input" shows a text while it is typed. "finished" makes the whole edit one undo step, if it changed anything. */
  setCellText(ri: ViewRow, ci: number, text: string, state: "input" | "finished"): void {
    if (!this.canEditCell(ri, ci)) return;
    const row = this.getDataRowIndex(ri);
    if (state === "input") {
      this.#draft = { row, ci, text };
      this.#settle(this.#settled);
      this.change();
      return;
    }
    this.#draft = undefined;
    this.changeData((content) => {
      const old = content.rows.getText(row, ci);
      content.rows.setCellText(row, ci, text);
      if (old !== text) keepRowInFilter(content, this.formulas.inTime(), ci, old, text);
    });
  }

  cancelInput(): void {
    if (!this.#draft) return;
    this.#draft = undefined;
    this.#settle(this.#settled);
    this.change();
  }

  /** Changes the sheet as one undo step. If the mutation changes nothing, there is no step and no event. */
  changeData(mutation: Mutation): void {
    const before = this.#settled;
    this.changeQuietly(mutation);
    if (isSameContent(before, this.#settled)) return;
    this.#history.add(before);
    this.change();
  }

  /**
   * Changes the sheet without an undo step or an event. While the mutation runs, the model's own methods already read
   * the content that is being changed.
   */
  changeQuietly(mutation: Mutation): void {
    const content = forkContent(this.#settled);
    this.#shown = content;
    try {
      mutation(content);
      this.#settled = content;
    } finally {
      this.#settle(this.#settled);
    }
  }

  canUndo(): boolean {
    return this.#history.canUndo();
  }

  canRedo(): boolean {
    return this.#history.canRedo();
  }

  undo(): void {
    this.#restore(this.#history.undo(this.#settled));
  }

  redo(): void {
    this.#restore(this.#history.redo(this.#settled));
  }

  /** Adds empty rows or columns, because the user has scrolled to the end of the sheet. */
  extend(more: { rows?: number; cols?: number }): void {
    if (more.rows) this.#extent.rows = this.#shown.rows.len + more.rows;
    if (more.cols) this.#extent.cols = this.#shown.cols.len + more.cols;
    this.changeQuietly((content) => growContent(content, this.#extent.rows, this.#extent.cols));
  }

  scrollToFilterHeader(): void {
    const header = this.#shown.autoFilter?.range.firstRow;
    if (header === undefined) return;
    const { axis, frozenSize } = this.layout.rows;
    this.viewport.scrollTo({ y: axis.offset(header) - frozenSize });
  }

  #storedCell(ri: ViewRow, ci: number): Readonly<Cell> | undefined {
    return this.#shown.rows.getCell(this.getDataRowIndex(ri), ci);
  }

  #restore(content: SheetContent | undefined): void {
    if (!content) return;
    this.#draft = undefined;
    this.#settled = content;
    this.extend({});
    this.change();
  }

  #settle(content: SheetContent): void {
    this.#shown = this.#draft ? forkContent(content) : content;
    if (this.#draft) this.#shown.rows.setCellText(this.#draft.row, this.#draft.ci, this.#draft.text);
  }
}

/**
 * Keeps a row visible after an edit in a filtered column: the new text is added to those that the filter lets through.
 * The old text stays among them only while other rows have it.
 */
function keepRowInFilter(
  content: SheetContent,
  results: Results,
  ci: number,
  old: string,
  text: string,
): void {
  const { autoFilter } = content;
  const kept = autoFilter?.getFilter(ci)?.value;
  if (!autoFilter || !kept?.includes(old)) return;
  const others = autoFilter.items(ci, results).has(old) ? kept : kept.filter((value) => value !== old);
  content.autoFilter = autoFilter.withFilter(ci, others.includes(text) ? others : [...others, text]);
}
