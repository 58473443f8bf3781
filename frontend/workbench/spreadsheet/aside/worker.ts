import { UnreadableWorkbook } from "../../../../shared/workbook/OfficePackage.ts";
import { initLanguage, type Locale } from "../../../shell/i18n/language.ts";
import { loadSheets } from "../convert/loadSheets.ts";
import { cellTablesOf, withoutCells } from "../editor/cellTables.ts";
import type { EditedWorkbook } from "../editor/findEdits.ts";
import type { Snapshot } from "../editor/toEditorSnapshot.ts";
import { WorkbookFile } from "../editor/WorkbookFile.ts";
import type { Answer, Call, Rows } from "./messages.ts";

/** How many rows are sent to the page at once. It can take in this many without being held up. */
const PORTION = 1000;

interface OpenedWorkbook {
  bytes: Uint8Array;
  language: Locale;
  calculation: MessagePort;
}

let workbook: WorkbookFile;

/** What the page can have the worker do. The `tables` of a result are rows, which are sent before it, in portions. */
const tasks = {
  async loadSheets({ bytes, extension }: { bytes: Uint8Array; extension: string }) {
    const { sheets, ...size } = await loadSheets(bytes, extension);
    const tables = sheets.map(({ rows }) => rows as unknown as Rows);
    return { ...size, sheets: sheets.map((sheet) => ({ ...sheet, rows: { len: sheet.rows.len } })), tables };
  },

  /** The cells are also sent to `calculation`: the worker that computes the formulas needs them, too. */
  async openWorkbook({ bytes, language, calculation }: OpenedWorkbook) {
    initLanguage(language);
    workbook = await WorkbookFile.load(bytes);
    const { outline, hasCharts, snapshot, formulas } = workbook;
    const tables = cellTablesOf(snapshot);
    // The user is waiting for the page, so it gets the cells first.
    setTimeout(() => calculation.postMessage(tables));
    return { outline, hasCharts, formulas, snapshot: withoutCells(snapshot), tables };
  },

  readPictures: async () => ({ pictures: await workbook.readPictures() }),
  showWorkbook: (content: Snapshot) => workbook.show(content),
  copyWorkbook: (edited: EditedWorkbook) => workbook.copy(edited),
  saveWorkbook: (edited: EditedWorkbook) => workbook.save(edited),
  noteSaved: () => workbook.noteSaved(),
};

export type Tasks = typeof tasks;

function* portionsOf(rows: Rows): Generator<Rows> {
  let portion: Rows = {};
  let count = 0;
  for (const row in rows) {
    portion[row] = rows[row];
    if (++count % PORTION > 0) continue;
    yield portion;
    portion = {};
  }
  yield portion;
}

addEventListener("message", async ({ data: { call, task, input } }: MessageEvent<Call<keyof Tasks>>) => {
  const answer = (message: Answer) => postMessage(message);
  try {
    const result = await tasks[task](input as never);
    const { tables = [], ...rest } = (result ?? {}) as { tables?: Rows[] };
    for (const [table, rows] of tables.entries())
      for (const portion of portionsOf(rows)) answer({ call, table, rows: portion });
    answer({ call, result: rest });
  } catch (error) {
    const reason = error instanceof UnreadableWorkbook ? error.reason : undefined;
    answer({ call, failure: { text: String((error as Error)?.stack ?? error), reason } });
  }
});
