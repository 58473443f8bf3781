// For the agent's own scripts: "$TAVO_NODE" "$TAVO_CHANGE_CELLS" SOURCE TARGET, with the changes as JSON on standard input.
import { readFile } from "node:fs/promises";
import { json } from "node:stream/consumers";
import { type CellChanges, changeCells } from "../../shared/workbook/changeCells.ts";
import { placeFile } from "./placeFile.ts";
import { tellWithoutResult } from "./tellWithoutResult.ts";

try {
  const [source, target] = process.argv.slice(2);
  if (!source || !target) throw new Error("Name the workbook, and the file that it becomes");
  const changes = (await json(process.stdin)) as CellChanges;
  const { bytes, withoutResult } = await changeCells(await readFile(source), changes);
  await placeFile(target, bytes);
  const count = Object.values(changes).reduce((sum, cells) => sum + Object.keys(cells).length, 0);
  console.log(`${target}: ${count} cells changed`);
  tellWithoutResult(withoutResult);
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
