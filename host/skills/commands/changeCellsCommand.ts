// For the agent's own scripts: "$TAVO_NODE" "$TAVO_CHANGE_CELLS" SOURCE TARGET changes cells of a workbook. The changes
// come as JSON on standard input.
import { readFile } from "node:fs/promises";
import { json } from "node:stream/consumers";
import { type CellChanges, type ChangedWorkbook, changeCells } from "../../../shared/workbook/changeCells.ts";
import { placeFile } from "./placeFile.ts";
import { runAsCommand } from "./runAsCommand.ts";
import { tellWithoutResult } from "./tellWithoutResult.ts";

const MOST_TRIES = 5;

/**
 * Changing a large workbook takes seconds. If a colleague has saved the file meanwhile, this begins again with the new
 * version: otherwise his changes would be lost.
 */
async function changeNewest(source: string, changes: CellChanges): Promise<ChangedWorkbook> {
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const before = await readFile(source);
    const changed = await changeCells(before, changes);
    if (before.equals(await readFile(source))) return changed;
  }
  throw new Error(`Another program changes ${source} all the time. Nothing was written`);
}

await runAsCommand(async (source, target) => {
  if (!source || !target) throw new Error("Name the workbook, and the file that it becomes");
  const changes = (await json(process.stdin)) as CellChanges;
  const { bytes, withoutResult } = await changeNewest(source, changes);
  await placeFile(target, bytes);
  const count = Object.values(changes).reduce((sum, cells) => sum + Object.keys(cells).length, 0);
  console.log(`${target}: ${count} cells changed`);
  tellWithoutResult(withoutResult);
});
