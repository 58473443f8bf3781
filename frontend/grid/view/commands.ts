/*
 * Takes an action object, decides whether it may run, and translates it into a call to the model,
 * the editor, a dialog or an event. `applyAction` is the way in: it checks permission, commits
 * typed text unless the action belongs to the edit, dispatches by `type`, and refreshes the
 * surface. The order matters, because the dispatcher reads the selection and the model only after
 * the commit. `allowsAction` changes nothing, so it can also be asked beforehand, as a header drag
 * does.
 */
import type { GridAction } from "../actions.ts";
import type { Emitter } from "../events.ts";
import {
  addValidation,
  getSelectedValidation,
  removeValidation,
  setImageAnchor,
  setSelectedHyperlink,
} from "../model/annotations.ts";
import { sortFilterChange, toggleAutofilter } from "../model/filtering.ts";
import {
  deleteCell,
  merge,
  setSelectedEditable,
  setSelectedStyle,
  setStyleBorders,
  unmerge,
  writeTotals,
} from "../model/formatting.ts";
import { autofill, paste } from "../model/paste.ts";
import type { SheetModel } from "../model/SheetModel.ts";
import { isSingleSelected } from "../model/selection.ts";
import {
  deleteLines,
  freezeSplitFromSelector,
  hideRowsOrCols,
  insertLines,
  moveLines,
  resizeLines,
  setFreeze,
  unhideRowsOrCols,
} from "../model/structure.ts";
import { t } from "../texts/locale.ts";
import type { CellEditing } from "./CellEditing.ts";
import type { Selecting } from "./Selecting.ts";
import type { Surface } from "./Surface.ts";
import { copyToSystemClipboard, pasteFromSystemClipboard } from "./systemClipboard.ts";

export interface ViewParts {
  surface: Surface;
  selecting: Selecting;
  editing: CellEditing;
}

/**
 * Whether an action is allowed in read mode, which is enforced only here. Allowed is what changes the view, such as
 * filtering; forbidden is what would have to be saved in the file. The compiler demands an entry for every new kind of
 * action.
 */
const IN_READ_MODE: Record<GridAction["type"], boolean> = {
  "start-edit": false,
  input: false,
  commit: false,
  formula: false,
  paste: false,
  autofill: false,
  clear: false,
  editable: false,
  insert: false,
  delete: false,
  move: false,
  "select-image": false,
  "place-image": false,
  style: false,
  border: false,
  merge: false,
  paintformat: false,
  "apply-paintformat": false,
  "open-hyperlink-dialog": false,
  "open-validation-dialog": false,
  hyperlink: false,
  validation: false,
  save: false,
  "save-as": true,
  "edit-externally": true,
  find: true,
  "finish-edit": true,
  "cancel-edit": true,
  copy: true,
  cut: true,
  freeze: true,
  resize: true,
  hide: true,
  unhide: true,
  autofilter: true,
  filter: true,
  "go-to": true,
  undo: true,
  redo: true,
};

/** All other actions first commit the text that is being typed. */
const PART_OF_AN_EDIT: GridAction["type"][] = ["input", "commit", "cancel-edit", "style"];

export function allowsAction({ settings }: SheetModel, events: Emitter, { type }: GridAction): boolean {
  // The grid has no search panel and writes no files, so these two actions are possible only if somebody listens for
  // their event.
  if (type === "find" || type === "save-as") return events.has(type);
  // Outside read mode everything passes. In read mode the table decides: `copy` is true and runs,
  // `style` is false and is dropped.
  return settings.mode !== "read" || IN_READ_MODE[type];
}

/**
 * An action that is not allowed ends here without any effect: the text being typed stays
 * uncommitted and nothing is redrawn.
 */
export function applyAction(parts: ViewParts, action: GridAction): void {
  const { surface, editing } = parts;
  if (!allowsAction(surface.data, surface.events, action)) return;
  // A style normally applies while the editor stays open. During picking, however, the selection
  // marks a reference for the formula, so the edit has to be finished before the selection can be
  // styled.
  if (!PART_OF_AN_EDIT.includes(action.type) || (action.type === "style" && surface.picking))
    editing.finish();
  carryOut(parts, action);
  surface.refresh();
}

/**
 * The caller ignores the result, so each `return` merely ends its case. Work that a call completes
 * later is not covered by the caller's refresh and must redraw for itself.
 */
function carryOut({ surface, selecting, editing }: ViewParts, action: GridAction): unknown {
  const model = surface.data;
  const { range } = model.selector;
  // Shows the notice about merged cells when a model function returns false, and does nothing when
  // it returns true.
  const orRefuse = (done: boolean) => done || surface.notice.show(t("error.pasteForMergedCell"));
  // Marks the selected range as the source for a later paste, replacing an earlier mark; undefined
  // removes it. Only the range and the kind are noted here, not the contents of the cells.
  const take = (kind: "copy" | "cut" | "format" | undefined) => {
    model.clipboard = kind && { range, kind };
  };
  switch (action.type) {
    case "save":
    case "save-as":
    case "edit-externally":
    case "find":
      // The grid only announces these four; a listener has to do the work.
      return surface.events.fire(action.type);
    case "start-edit":
      return editing.start(action.text);
    case "input":
      return editing.input(action.text);
    case "commit":
      return editing.commit(action.text);
    case "finish-edit":
      return editing.finish();
    case "cancel-edit":
      return editing.cancel();
    case "formula":
      // With one cell selected, the formula is begun in the editor so that its reference can be
      // picked. With several, totals are written into the sheet at once.
      return isSingleSelected(model)
        ? editing.beginFormulaReferenceInput(action.key)
        : writeTotals(model, action.key);
    case "copy":
    case "cut":
      take(action.type);
      return copyToSystemClipboard(model, action.data);
    case "paste":
      // A range marked in the model takes precedence over the system clipboard, which is read only
      // when no mark is set.
      if (!model.clipboard) return pasteFromSystemClipboard(surface, action.what, action.data);
      return orRefuse(paste(model, action.what));
    case "autofill":
      return orRefuse(autofill(model, action.range));
    case "paintformat":
      return take(action.on ? "format" : undefined);
    case "apply-paintformat":
      orRefuse(paste(model, "format"));
      // The mark is removed even if the paste was refused, so the format is applied at most once
      // for each time it is picked up.
      return take(undefined);
    case "style":
      return setSelectedStyle(model, action.fields);
    case "border":
      return setStyleBorders(model, action.choice);
    case "merge":
      return action.on ? merge(model) : unmerge(model);
    case "freeze":
      return action.on ? setFreeze(model, ...freezeSplitFromSelector(model)) : setFreeze(model, 0, 0);
    case "clear":
      // The marked range may overlap the cells about to be emptied, so the mark is dropped before
      // they change.
      take(undefined);
      return deleteCell(model, action.what);
    case "editable":
      take(undefined);
      return setSelectedEditable(model, action.editable);
    case "insert":
      return insertLines(model, action.dimension);
    case "delete":
      return deleteLines(model, action.dimension);
    case "move":
      return moveLines(model, action.dimension, action.span, action.insertAt);
    case "resize":
      return resizeLines(model, action.dimension, action.index, action.size);
    case "hide":
      return hideRowsOrCols(model);
    case "unhide":
      return unhideRowsOrCols(model, action.dimension, action.before);
    case "autofilter":
      return toggleAutofilter(model);
    case "filter":
      return sortFilterChange(model, action.choice);
    case "open-hyperlink-dialog":
      return surface.modalHyperlink.open(model.getHyperlink(model.activeCell.ri, model.activeCell.ci));
    case "open-validation-dialog":
      return surface.modalValidation.open(getSelectedValidation(model));
    case "hyperlink":
      return setSelectedHyperlink(model, action.link);
    case "validation":
      return action.validation ? addValidation(model, action.validation) : removeValidation(model);
    case "select-image":
      return surface.takeFocus();
    case "place-image":
      return setImageAnchor(model, action.index, action.anchor);
    case "go-to":
      return selecting.scrollToCell(action.cell);
    case "undo":
    case "redo":
      take(undefined);
      // The action types double as the names of the model's methods, so renaming either one breaks
      // this call.
      return model[action.type]();
    default:
      // Compiles only while every kind of action has its own case above.
      return action satisfies never;
  }
}
