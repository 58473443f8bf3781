// Measures opening and saving spreadsheets: a workbook of 200,000 cells, and a CSV file of 100,000 rows.
import {
  Uint8ArrayReader,
  Uint8ArrayWriter,
  ZipReader,
  ZipWriter,
} from "@zip.js/zip.js/lib/zip-core-native.js";
import { loadCsv } from "../frontend/workbench/spreadsheet/convert/loadCsv.ts";
import { ExcelWorkbookAdapter } from "../frontend/workbench/spreadsheet/editor/ExcelWorkbookAdapter.ts";
import { compare } from "./support/compare.ts";

const ROWS = 20_000;
/**
 * Without workers the packing runs in this thread, for the measured baselines as well as for
 * making the workbook.
 */
const options = { useWebWorkers: false };

async function zip(parts: Map<string, Uint8Array>): Promise<Uint8Array> {
  const archive = new ZipWriter(new Uint8ArrayWriter(), options);
  for (const [name, bytes] of parts) await archive.add(name, new Uint8ArrayReader(bytes));
  return archive.close();
}

async function unzip(bytes: Uint8Array): Promise<Map<string, Uint8Array>> {
  const parts = new Map<string, Uint8Array>();
  for (const entry of await new ZipReader(new Uint8ArrayReader(bytes), options).getEntries()) {
    // Entries of folders hold no data, and `zip` creates the paths again from the file names.
    if (!entry.directory) parts.set(entry.filename, await entry.getData(new Uint8ArrayWriter()));
  }
  return parts;
}

/** A workbook of orders with three columns of text, six of numbers and one of formulas. */
function makeWorkbook(): Promise<Uint8Array> {
  const relationship = (id: string, type: string, target: string) =>
    `<Relationship Id="${id}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${type}" Target="${target}"/>`;
  const relationships = (...list: string[]) => `<Relationships>${list.join("")}</Relationships>`;
  // The shared strings in order of first use. A text cell holds only its index here, which is the
  // new length that `push` returns, less 1.
  const texts: string[] = [];
  const rows = Array.from({ length: ROWS }, (_, row) => {
    const cells = Array.from("ABCDEFGHIJ", (column, at) => {
      const address = `r="${column}${row + 1}"`;
      // Columns A, D and G are texts, J is the formula, and the other six are numbers. With 20,000
      // rows this makes 200,000 cells and 60,000 shared strings.
      if (at % 3 === 0 && at < 9)
        return `<c ${address} t="s"><v>${texts.push(`宁波客户 ${row} ${column}`) - 1}</v></c>`;
      if (at < 9) return `<c ${address} s="1"><v>${row * at + 0.25}</v></c>`;
      // The stored result has to agree with the formula. B holds `row + 0.25` and C holds `row * 2
      // + 0.25`, so for `row` 2 the cell J3 is 2.25 * 4.25 = 9.5625.
      return `<c ${address} s="1"><f>B${row + 1}*C${row + 1}</f><v>${(row + 0.25) * (row * 2 + 0.25)}</v></c>`;
    });
    return `<row r="${row + 1}" spans="1:10">${cells.join("")}</row>`;
  });
  // Only the parts that tie one sheet to its styles and strings. The ids in each list of
  // relationships stand for themselves, so `rId1` can occur in both.
  const parts = {
    "_rels/.rels": relationships(relationship("rId1", "officeDocument", "xl/workbook.xml")),
    "xl/workbook.xml": '<workbook><sheets><sheet name="Orders" sheetId="1" r:id="rId1"/></sheets></workbook>',
    "xl/_rels/workbook.xml.rels": relationships(
      relationship("rId1", "worksheet", "worksheets/sheet1.xml"),
      relationship("rId2", "styles", "styles.xml"),
      relationship("rId3", "sharedStrings", "sharedStrings.xml"),
    ),
    "xl/styles.xml": '<styleSheet><cellXfs><xf/><xf numFmtId="4"/></cellXfs></styleSheet>',
    "xl/sharedStrings.xml": `<sst>${texts.map((text) => `<si><t>${text}</t></si>`).join("")}</sst>`,
    "xl/worksheets/sheet1.xml": `<worksheet><sheetData>${rows.join("")}</sheetData></worksheet>`,
  };
  const encoder = new TextEncoder();
  return zip(new Map(Object.entries(parts).map(([name, text]) => [name, encoder.encode(text)])));
}

/**
 * Takes plain and asynchronous work alike, since `await` passes on a value that isn't a promise.
 */
async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * Each line has 12 fields, the eleventh of them empty. No field contains a quote or a comma, so
 * the baseline below may simply split at commas and still get the right cells.
 */
const lines = Array.from(
  { length: 100_000 },
  (_, row) =>
    `宁波海天机械 ${row},2026-03-02,Hamburg,${row},4.5,${row * 4.5},FOB,CNY,30% deposit,A-${row},,ready\r\n`,
);
const csv = new TextEncoder().encode(lines.join(""));
await compare({
  name: "a CSV file of 100,000 by 12 for the grid, beside decoding and splitting it (ms)",
  product: () => timed(() => loadCsv(csv)),
  baseline: () =>
    timed(() => {
      // The text ends with a line break, so this yields one empty line more than there are rows,
      // which doesn't matter for the time.
      const lines = new TextDecoder().decode(csv).split("\r\n");
      return lines.map((text) => text.split(","));
    }),
  atMost: 2,
  rounds: 15,
});

const workbook = await makeWorkbook();
await compare({
  name: "a workbook of 200,000 cells for the editor, beside unzipping it (ms)",
  product: () => timed(() => ExcelWorkbookAdapter.load(workbook)),
  baseline: () => timed(() => unzip(workbook)),
  atMost: 6,
});

const adapter = await ExcelWorkbookAdapter.load(workbook);
/**
 * A deep copy, so that the edit doesn't reach the adapter's own snapshot, which stays as it was
 * loaded.
 */
const edited = structuredClone(adapter.snapshot);
// Row index 10,000 and column index 1 are the cell B10001, a number in the middle of the sheet:
// 10000.25 becomes 1.
Object.assign(edited.sheets[0]?.cellData?.[ROWS / 2]?.[1] ?? {}, { v: 1 });
await compare({
  name: "saving it with one changed cell, beside unzipping and zipping it (ms)",
  // All rounds save the same edited content through the same adapter, so loading isn't part of the
  // time.
  product: () => timed(() => adapter.save({ content: edited, isComputed: true, arrays: {} })),
  baseline: () => timed(async () => zip(await unzip(workbook))),
  atMost: 3,
});
