import type { CellRange, Dimension, Span } from "./cells/CellRange.ts";
import type { Validation } from "./cells/Validations.ts";
import type { FunctionKey } from "./formula/functions.ts";
import type { FilterChoice } from "./model/filtering.ts";
import type { BorderChoice } from "./model/formatting.ts";
import type { PasteKind } from "./model/paste.ts";
import type { CellPlace } from "./model/SheetModel.ts";
import type { CellStyle, Hyperlink, ImageAnchor } from "./sheetRecord.ts";

/** What a user can ask of a sheet. The toolbar, menus and dialogs never change the model: they report an action. */
export type GridAction =
  // Passed on as events to the page that embeds the grid
  | { type: "save" | "save-as" | "edit-externally" | "find" }
  // Typing
  | { type: "start-edit"; text?: string }
  | { type: "input"; text: string }
  | { type: "commit"; text: string }
  | { type: "finish-edit" | "cancel-edit" }
  | { type: "formula"; key: FunctionKey }
  // Clipboard
  | { type: "copy" | "cut"; data?: DataTransfer }
  | { type: "paste"; what: PasteKind; data?: DataTransfer }
  | { type: "autofill"; range: CellRange }
  // How cells look, and what they allow
  | { type: "style"; fields: CellStyle }
  | { type: "border"; choice: BorderChoice }
  | { type: "merge" | "freeze" | "paintformat"; on: boolean }
  | { type: "apply-paintformat" }
  | { type: "clear"; what: "text" | "format" }
  | { type: "editable"; editable: boolean }
  // Rows and columns
  | { type: "insert" | "delete"; dimension: Dimension }
  | { type: "move"; dimension: Dimension; span: Span; insertAt: number }
  | { type: "resize"; dimension: Dimension; index: number; size: number }
  | { type: "hide" }
  | { type: "unhide"; dimension: Dimension; before: number }
  | { type: "autofilter" }
  | { type: "filter"; choice: FilterChoice }
  // Links, rules and pictures
  | { type: "open-hyperlink-dialog" | "open-validation-dialog" }
  | { type: "hyperlink"; link: Hyperlink | undefined }
  | { type: "validation"; validation: Validation | undefined }
  | { type: "select-image" }
  | { type: "place-image"; index: number; anchor: ImageAnchor }
  // Moving to a cell, and undoing
  | { type: "go-to"; cell: CellPlace }
  | { type: "undo" | "redo" };

export interface Actions {
  report(action: GridAction): void;
  /** Whether the action can be carried out at the moment. If not, its button or menu entry is disabled. */
  allows(action: GridAction): boolean;
}
