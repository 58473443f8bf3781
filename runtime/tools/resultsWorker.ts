import { readFile } from "node:fs/promises";
import { type ChangedWorkbook, changeCells } from "../../shared/workbook/changeCells.ts";
import { OfficePackage } from "../../shared/workbook/OfficePackage.ts";
import { answerAside } from "../aside/runAside.ts";

export interface CalculatedWorkbook extends ChangedWorkbook {
  file: string;
  /** What the file held. */
  before: Uint8Array;
}

/** Some 30,000 rows. More take so long that the command no longer waits for them. */
const MOST_SIGNS = 10_000_000;

answerAside(async (files: readonly string[], goesOn) => {
  const calculated: CalculatedWorkbook[] = [];
  for (const file of files) {
    const before = await readFile(file);
    const isWorthIt = await isCalculable(before).catch(() => false);
    const changed = isWorthIt && (await changeCells(before, {}).catch(() => undefined));
    if (changed) calculated.push({ file, before, ...changed });
    goesOn();
  }
  return calculated;
});

async function isCalculable(bytes: Uint8Array): Promise<boolean> {
  const texts = await (await OfficePackage.open(bytes)).texts();
  const hasFormula = texts.some((text) => /<(?:\w+:)?f[\s>]/.test(text));
  return hasFormula && texts.reduce((sum, { length }) => sum + length, 0) < MOST_SIGNS;
}
