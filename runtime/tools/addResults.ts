import { readFile } from "node:fs/promises";
import { basename } from "node:path";
import { runAside } from "../aside/runAside.ts";
import { findWritableFile, replaceFile } from "../files/atomicFile.ts";
import { refuseUnsaved } from "../files/refuseUnsaved.ts";
import { listed } from "./notesOnChange.ts";
import type { CalculatedWorkbook } from "./resultsWorker.ts";

const LIMIT = { ms: 10_000, message: "Calculating a workbook took too long" };

/** A total with its tax and discount stands below what it counts. */
const MOST_AMOUNTS = 4;

/**
 * Scripts save formulas without their results, and phones and mail previews calculate none. Adds them to the workbooks
 * among these files, and answers, where the command has not said so itself, what the last of them come to, which numbers
 * their totals leave out, which fail, and which only a spreadsheet program can calculate.
 */
export async function addResults(files: readonly string[], output: string): Promise<string[]> {
  const workbooks = files.filter((file) => /\.xls[xm]$/i.test(file));
  if (workbooks.length === 0) return [];
  const script = new URL("./resultsWorker.ts", import.meta.url);
  const calculated = await runAside<CalculatedWorkbook[]>(script, workbooks, { limit: LIMIT }).catch(
    () => [],
  );
  const notes: string[] = [];
  for (const { file, before, bytes, amounts, uncounted, withoutResult, failing } of calculated) {
    // What can't be written, since Excel shows it, stays as it is.
    await replaceUnchanged(file, before, bytes).catch(() => {});
    const tell = (formulas: string[], what: string) => {
      const news = formulas.filter((formula) => !output.includes(formula));
      if (news.length > 0) notes.push(`[These cells of ${basename(file)} ${what}:${listed(news)}]`);
    };
    // The agent would tell the user a total of its own.
    tell(amounts.slice(-MOST_AMOUNTS), "come to");
    tell(uncounted, "are missing in the total beside them. Put that right if they belong there");
    tell(failing, "find nothing or fail, in Excel too. Put right what you have written");
    tell(
      withoutResult,
      "show nothing or 0 on phones and in mail previews. Write simpler formulas or the values, except where the formula is the user's",
    );
  }
  // A copy made by the same command has them all again.
  return [...new Set(notes)];
}

async function replaceUnchanged(file: string, before: Uint8Array, after: Uint8Array): Promise<void> {
  const { target, mode } = await findWritableFile(file);
  const now = await readFile(target);
  if (now.equals(after) || !now.equals(before) || (await refuseUnsaved([target]))) return;
  await replaceFile(target, after, mode);
}
