import { storedRow } from "../cells/address.ts";
import type { FunctionKey } from "../formula/functions.ts";
import { parseFormulaReference } from "../formula/references.ts";
import { getSelectedValidation } from "../model/annotations.ts";
import type { CellPlace } from "../model/SheetModel.ts";
import { selectRange, selectRangeByStart } from "../model/selection.ts";
import type { Surface } from "./Surface.ts";
import { bringIntoView } from "./scrolling.ts";

/**
 * Starts, continues and ends the edit of a cell, which takes place in the cell or in the formula bar. While a formula
 * is written, the mouse picks cells as references.
 */
export class CellEditing {
  readonly #surface: Surface;

  constructor(surface: Surface) {
    this.#surface = surface;
  }

  /** Opens the editor on the active cell: with its text, or with what the user has begun to type in its place. */
  start(typed?: string): void {
    const { editor, data } = this.#surface;
    if (!this.#open(typed)) return;
    const reference = typed === undefined ? parseFormulaReference(editor.text) : undefined;
    if (reference) {
      const { range, textStart, textEnd } = reference;
      const shownAt = (ri: number) =>
        range.rowCount === 1 ? data.content.rowView.shownAt(storedRow(ri)) : ri;
      selectRange(data, range.withSpan("row", [shownAt(range.firstRow), shownAt(range.lastRow)]));
      editor.setFormulaReferenceRange(textStart, textEnd);
      editor.setCursorPosition(textEnd);
      this.#surface.picking = true;
    } else if (/^=.*\(\)$/.test(editor.text)) {
      editor.setCursorPosition(editor.text.length - 1);
    }
    if (typed !== undefined) editor.suggest();
    this.#surface.refresh();
  }

  beginFormulaReferenceInput(key: FunctionKey): void {
    if (!this.#open(`=${key}()`)) return;
    this.#surface.editor.setCursorPosition(key.length + 2);
    this.#surface.picking = true;
  }

  /**
   * If the user is picking a reference for a formula, writes the selected range into it. Formulas refer to rows as they
   * are stored, not as a sort shows them.
   */
  updateFormulaReferenceSelection(): void {
    const { picking, editor, data } = this.#surface;
    const { range } = data.selector;
    if (picking) editor.setFormulaReference(String(data.content.rowView.storedRange(range) ?? range));
  }

  input(text: string): void {
    const { data, events } = this.#surface;
    const { ri, ci } = this.#target;
    data.setCellText(ri, ci, text, "input");
    events.fire("cell-edited", text, ri, ci);
  }

  commit(text: string, { ri, ci }: CellPlace = this.#target): void {
    const { data, events } = this.#surface;
    data.setCellText(ri, ci, text, "finished");
    const error = data.getValidationError(ri, ci);
    if (error) events.fire("validation-error", error);
  }

  /** Commits whatever is being typed. */
  finish(): void {
    const { formulaBar, editor } = this.#surface;
    formulaBar.finish();
    const { cell, text } = editor;
    if (!cell) return;
    this.#close(cell);
    this.commit(text, cell);
    this.#surface.refresh();
  }

  cancel(): void {
    const { data, editor } = this.#surface;
    const { cell } = editor;
    data.cancelInput();
    if (!cell) return;
    this.#close(cell);
    selectRangeByStart(data, cell.ri, cell.ci);
  }

  get #target(): CellPlace {
    return this.#surface.editor.cell ?? this.#surface.data.activeCell;
  }

  #open(typed: string | undefined): boolean {
    const surface = this.#surface;
    const { data, editor } = surface;
    const { ri, ci } = data.activeCell;
    if (!data.canEditCell(ri, ci)) return false;
    data.clipboard = undefined;
    surface.images.clearSelection();
    editor.open(
      { ri, ci },
      typed ?? data.getCellTextOrDefault(ri, ci),
      getSelectedValidation(data)?.validator,
    );
    if (typed !== undefined) this.input(typed);
    bringIntoView(surface, data.areaAt(ri, ci));
    // Draw the editor now and not in the next frame: the next key already goes into it, and an input method opens its
    // window beside it.
    surface.draw();
    editor.setCursorPosition(editor.text.length);
    return true;
  }

  /**
   * If the user has picked references for a formula, the last one is still selected. The selection returns to the
   * edited cell, so that Enter moves on from there.
   */
  #close({ ri, ci }: CellPlace): void {
    const surface = this.#surface;
    if (surface.picking) selectRangeByStart(surface.data, ri, ci);
    surface.picking = false;
    if (surface.editor.el.contains(document.activeElement)) surface.takeFocus();
    surface.editor.close();
  }
}
