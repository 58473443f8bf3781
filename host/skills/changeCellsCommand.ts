// For the agent's own scripts: "$TAVO_NODE" "$TAVO_CHANGE_CELLS" SOURCE TARGET, with the changes as JSON on standard input.
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { json } from "node:stream/consumers";
import { findWritableFile, replaceFile } from "../../runtime/files/atomicFile.ts";
import { exists } from "../../runtime/files/exists.ts";
import { refuseUnsaved } from "../../runtime/files/refuseUnsaved.ts";
import { isAttachmentCopy } from "../../shared/attachmentName.ts";
import { type CellChanges, changeCells } from "../../shared/workbook/changeCells.ts";

const MOST_NAMED = 20;
const LONGEST_WAIT_MS = 60_000;

try {
  const [source, target] = process.argv.slice(2);
  if (!source || !target) throw new Error("Name the workbook, and the file that it becomes");
  const changes = (await json(process.stdin)) as CellChanges;
  const turn = takeTurn();
  const refusal = await refuseUnsaved([target]);
  if (refusal) throw new Error(refusal);
  const { bytes, example, replaced, uncounted, withoutResult, failing } = await changeCells(
    await readFile(source),
    changes,
  );
  const place = (await exists(target))
    ? await findWritableFile(target)
    : { target: resolve(target), mode: undefined };
  await replaceFile(place.target, bytes, place.mode);
  turn.close();
  const count = Object.values(changes).reduce((sum, cells) => sum + Object.keys(cells).length, 0);
  const changed = example ? `${count} cells changed, first ${example}` : "No cell changed";
  const isCopy = resolve(source) !== resolve(target);
  const rest = isCopy ? `, also names, dates and notes, is still that of ${source}` : " in it is as it was";
  console.log(`${target}: ${changed}. Everything else${rest}.`);
  if (isAttachmentCopy(resolve(target)))
    console.log("This is the conversation's copy of the file: the user's own has not changed.");
  tellOf(replaced, "formulas are fixed values now, and no longer follow other cells");
  tellOf(uncounted, "cells are missing in the total beside them. Put that right if they belong there");
  tellOf(failing, "formulas find nothing or fail, in Excel too");
  tellOf(withoutResult, "formulas have no result until Excel or WPS has saved the file");
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}

function tellOf(formulas: readonly string[], what: string): void {
  if (formulas.length === 0) return;
  console.log(`${formulas.length} ${what}:\n${formulas.slice(0, MOST_NAMED).join("\n")}`);
}

/** Several chats may change one workbook at the same moment: each has to begin with what the one before has written. */
function takeTurn(): DatabaseSync {
  // The system takes back the lock of a process that has ended, however it did.
  const lock = join(tmpdir(), `tavo-workbooks-${process.getuid?.() ?? ""}.lock`);
  const turn = new DatabaseSync(lock, { timeout: LONGEST_WAIT_MS });
  turn.exec("BEGIN EXCLUSIVE");
  return turn;
}
