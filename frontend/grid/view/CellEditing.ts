import { storedRow } from "../cells/address.ts";
import type { FunctionKey } from "../formula/functions.ts";
import { parseFormulaReference } from "../formula/references.ts";
import { getSelectedValidation } from "../model/annotations.ts";
import type { CellPlace } from "../model/SheetModel.ts";
import { selectRange, selectRangeByStart } from "../model/selection.ts";
import type { Surface } from "./Surface.ts";
import { bringIntoView } from "./scrolling.ts";

/** An edit from its start to its end, in the cell or in the formula bar, with references picked by the mouse. */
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

  /** Writes the selection into the formula, if one is waiting for a reference. Formulas count stored rows. */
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
    // At once: the next key, or an input method's window, must find the editor in its place.
    surface.draw();
    editor.setCursorPosition(editor.text.length);
    return true;
  }

  /** The selection comes back from the last picked reference, so that Enter moves on from the formula's cell. */
  #close({ ri, ci }: CellPlace): void {
    const surface = this.#surface;
    if (surface.picking) selectRangeByStart(surface.data, ri, ci);
    surface.picking = false;
    if (surface.editor.el.contains(document.activeElement)) surface.takeFocus();
    surface.editor.close();
  }
}
