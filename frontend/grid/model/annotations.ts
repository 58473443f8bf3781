/*
 * Changes and checks what belongs to cells or lies on the sheet: links, validations and image
 * positions. The editing functions go through `changeData`, so a call makes at most one undo step,
 * and they put a new collection into the content instead of altering the old one. Links and
 * validations are looked up by stored row, so they stay with their data when the sheet is sorted.
 */
import { cellKey, storedRow } from "../cells/address.ts";
import type { Validation } from "../cells/Validations.ts";
import { validationError } from "../cells/validator.ts";
import type { Hyperlink, ImageAnchor } from "../sheetRecord.ts";
import type { SheetModel } from "./SheetModel.ts";

/** Sets the link of the active cell, or removes it if `link` is undefined. */
export function setSelectedHyperlink(model: SheetModel, link: Hyperlink | undefined): void {
  const { ri, ci } = model.activeCell;
  // Without this return, removing a missing link would still give the content a new `Map` with the
  // same entries.
  if (!link && !model.getHyperlink(ri, ci)) return;
  model.changeData((content) => {
    const hyperlinks = new Map(content.hyperlinks);
    const key = cellKey(model.getDataRowIndex(ri), ci);
    if (link) hyperlinks.set(key, link);
    else hyperlinks.delete(key);
    content.hyperlinks = hyperlinks;
  });
}

export function getSelectedValidation(model: SheetModel): Validation | undefined {
  const { ri, ci } = model.activeCell;
  return model.content.validations.at(model.getDataRowIndex(ri), ci);
}

export function addValidation(model: SheetModel, validation: Validation): void {
  model.changeData((content) => {
    content.validations = content.validations.with(validation);
  });
}

export function removeValidation(model: SheetModel): void {
  const validation = getSelectedValidation(model);
  model.changeData((content) => {
    if (validation) content.validations = content.validations.without(validation);
  });
}

export function passesValidations({ content: { validations, rows, cols } }: SheetModel): boolean {
  return validations.list.every(({ range, validator }) => {
    // A range may reach past the sheet: with 100 rows, A3:A200 is checked up to row index 99. The
    // loop runs over stored rows, so cells that a filter hides count, too.
    for (let ri = range.firstRow; ri <= Math.min(range.lastRow, rows.len - 1); ri++) {
      for (let ci = range.firstCol; ci <= Math.min(range.lastCol, cols.len - 1); ci++) {
        if (validationError(validator, rows.getText(storedRow(ri), ci))) return false;
      }
    }
    return true;
  });
}

export function setImageAnchor(model: SheetModel, index: number, anchor: ImageAnchor): void {
  model.changeData((content) => {
    content.images = content.images.map((image, place) => (place === index ? { ...image, anchor } : image));
  });
}
