import { FormatAdder } from "./FormatAdder.ts";
import { type OfficePackage, type PartChanges, relationshipsPart } from "./OfficePackage.ts";
import { type CellEdit, hasLines, isFormula, patchSheet } from "./patchSheet.ts";
import { targetOf } from "./readWorkbook.ts";

const CALCULATION_CHAIN_ENTRY =
  /<(?:[^\s:>]*:)?(?:Relationship|Override)\s[^>]*calcChain[^>]*?(?:\/>|>\s*<\/[^>]*>)/;

/**
 * Returns the workbook's file with these edits, which are grouped by the part of their sheet. Every part without an
 * edit stays as it is, byte for byte: charts, pictures, comments, and whatever else we know nothing of.
 */
export async function patchWorkbook(
  parts: OfficePackage,
  editsByPart: ReadonlyMap<string, readonly CellEdit[]>,
): Promise<Uint8Array> {
  const changes: PartChanges = new Map();
  const main = targetOf(await parts.relationships(""), "officeDocument") ?? "";
  const relationships = await parts.relationships(main);
  const edits = [...editsByPart.values()].flat();
  const needsFormats = edits.some((edit) => edit.numberFormat !== undefined || hasLines(edit));
  const styles = needsFormats ? targetOf(relationships, "styles") : undefined;
  const formats = styles === undefined ? undefined : new FormatAdder(await parts.text(styles));
  const formatLike = formats?.formatLike ?? ((format: number) => format);
  let hasOtherFormulaCells = false;
  for (const [part, edits] of editsByPart) {
    const patched = patchSheet(await parts.text(part), edits, formatLike);
    changes.set(part, patched.text);
    hasOtherFormulaCells ||= patched.hasOtherFormulaCells;
  }
  if (styles !== undefined && formats?.result !== undefined) changes.set(styles, formats.result);

  const calculationChain = targetOf(relationships, "calcChain");
  // The calculation chain lists the cells with formulas. The program that opens the file next makes a new one if it is
  // missing, but calls the file damaged if it is wrong.
  if (calculationChain !== undefined && hasOtherFormulaCells) {
    changes.set(calculationChain, undefined);
    for (const part of [relationshipsPart(main), "[Content_Types].xml"])
      changes.set(part, (await parts.text(part)).replace(CALCULATION_CHAIN_ENTRY, ""));
  }
  if (edits.some(isFormula)) changes.set(main, withFullCalculation(await parts.text(main)));
  return parts.with(changes);
}

/** Asks the program that opens the file next to compute all formulas, since some results were left out. */
function withFullCalculation(workbook: string): string {
  const asked = ' fullCalcOnLoad="1"';
  if (workbook.includes(asked)) return workbook;
  if (/<(?:[^\s:>]*:)?calcPr[\s/>]/.test(workbook))
    return workbook
      .replace(/\sfullCalcOnLoad\s*=\s*("[^"]*"|'[^']*')/, "")
      .replace(/<(?:[^\s:>]*:)?calcPr(?=[\s/>])/, (tag) => tag + asked);
  // The elements of a workbook have a fixed order: `calcPr` comes behind all those that this pattern names.
  return workbook.replace(
    /^[\s\S]*<\/([^\s:>]*:)?(?:definedNames|externalReferences|functionGroups|sheets)\s*>/,
    (head, prefix = "") => `${head}<${prefix}calcPr${asked}/>`,
  );
}
