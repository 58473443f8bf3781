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

/**
 * Whether a function needs more than one argument. Looks into the library's list of functions and not into an editor's,
 * because all open editors use this, and any of them may be closed.
 */
const needsSeveral = (functionName: string) =>
  ALL_IMPLEMENTED_FUNCTIONS.some(([Kind, name]) => name === functionName && new Kind(name).minParams > 1);

/**
 * Makes the editor read and show numbers, dates and formulas as people in a region write them. Call it once the editor
 * has a workbook.
 */
export function followRegion(services: Injector, locale: string): void {
  const writing = regionalWritingOf(locale, needsSeveral);
  if (!writing) return;
  const { decimal, formulaFromEnglish } = writing;
  const withDecimal = (value: ICellData["v"]) => String(value).replace(".", decimal);
  /**
   * A cell as the user sees it when he edits it. By itself the editor would then write formulas, plain numbers and
   * percentages as in English.
   */
  const toEdited = (cell: ICellData): ICellData => {
    const isBare = cell.t === NUMBER && (typeof cell.v === "number" || String(cell.v).endsWith("%"));
    return {
      ...cell,
      ...(cell.f && { f: formulaFromEnglish(cell.f) }),
      ...(isBare && { v: withDecimal(cell.v) }),
    };
  };
  // `editorCorrections` makes the editor's own modules read this global variable.
  Object.assign(globalThis, { regionalWriting: { ...writing, locale, toEdited } });

  services.get(SheetsNumfmtCellContentController).setNumfmtLocal("en");
  services.get(SheetInterceptorService).intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
    // Runs after the number formats have been applied. A value that is still a number by then has no format, and gets
    // the decimal sign of the user's region here.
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
