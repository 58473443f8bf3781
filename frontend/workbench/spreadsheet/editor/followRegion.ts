import { type ICellData, type Injector, InterceptorEffectEnum } from "@univerjs/core";
import {
  ALL_IMPLEMENTED_FUNCTIONS,
  INTERCEPTOR_POINT,
  InterceptCellContentPriority,
  SheetInterceptorService,
  SheetsNumfmtCellContentController,
} from "@univerjs/preset-sheets-core";
import { regionalWritingOf } from "./regionalWriting.ts";
import { NUMBER } from "./toEditorSnapshot.ts";

/** Asks no editor: the one that came last may have gone, while an earlier one goes on with its region. */
const needsSeveral = (functionName: string) =>
  ALL_IMPLEMENTED_FUNCTIONS.some(([Kind, name]) => name === functionName && new Kind(name).minParams > 1);

/** Has the editor read and show numbers, days and formulas as a region writes them, once it has a workbook. */
export function followRegion(services: Injector, locale: string): void {
  const writing = regionalWritingOf(locale, needsSeveral);
  if (!writing) return;
  const { decimal, formulaFromEnglish } = writing;
  const withDecimal = (value: ICellData["v"]) => String(value).replace(".", decimal);
  /** A cell as it is to be typed in: there the editor has bare numbers and rates in English. */
  const toEdited = (cell: ICellData): ICellData => {
    const isBare = cell.t === NUMBER && (typeof cell.v === "number" || String(cell.v).endsWith("%"));
    return {
      ...cell,
      ...(cell.f && { f: formulaFromEnglish(cell.f) }),
      ...(isBare && { v: withDecimal(cell.v) }),
    };
  };
  // The editor's own modules ask it there, as `editorCorrections` has them do.
  Object.assign(globalThis, { regionalWriting: { ...writing, locale, toEdited } });

  services.get(SheetsNumfmtCellContentController).setNumfmtLocal("en");
  services.get(SheetInterceptorService).intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
    // What the number formats have left is a number without one.
    priority: InterceptCellContentPriority.NUMFMT - 0.5,
    effect: InterceptorEffectEnum.Value,
    handler: (cell, _, next) =>
      next(
        cell?.t === NUMBER && typeof cell.v === "number" && !Number.isInteger(cell.v)
          ? { ...cell, v: withDecimal(cell.v) }
          : cell,
      ),
  });
}
