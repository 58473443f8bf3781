import { readFile } from "node:fs/promises";
import { type ChangedWorkbook, changeCells } from "../../shared/workbook/changeCells.ts";
import { answerAside } from "../aside/runAside.ts";

export interface CalculatedWorkbook extends ChangedWorkbook {
  file: string;
  /** What the file held. */
  before: Uint8Array;
}

answerAside(async (files: readonly string[], goesOn) => {
  const calculated: CalculatedWorkbook[] = [];
  for (const file of files) {
    const before = await readFile(file);
    const changed = await changeCells(before, {}).catch(() => undefined);
    if (changed) calculated.push({ file, before, ...changed });
    goesOn();
  }
  return calculated;
});
