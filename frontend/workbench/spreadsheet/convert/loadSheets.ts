import { isZip, UnreadableWorkbook } from "../../../../shared/workbook/OfficePackage.ts";
import type { GridLoadResult } from "../../../grid/sheetRecord.ts";
import { decodeText } from "../../../shell/decodeText.ts";
import { convertPlainWorkbook } from "./convertPlainWorkbook.ts";
import { loadCsv } from "./loadCsv.ts";

/** The sheets of a spreadsheet file for the grid. `extension` is in small letters, without its dot. */
export async function loadSheets(bytes: Uint8Array, extension: string): Promise<GridLoadResult> {
  if (extension === "csv" || extension === "tsv") return loadCsv(bytes);
  if (isZip(bytes)) {
    const [{ readWorkbook }, { convertStyledWorkbook }] = await Promise.all([
      import("../../../../shared/workbook/readWorkbook.ts"),
      import("./convertStyledWorkbook.ts"),
    ]);
    return convertStyledWorkbook(await readWorkbook(bytes));
  }
  // Many programs export a web page or a plain text under the name of an ".xls" workbook.
  const isPage = decodeText(bytes.subarray(0, 200)).trimStart().startsWith("<");
  if (!isPage && !isOldWorkbook(bytes)) {
    if (bytes.subarray(0, 8192).includes(0)) throw new UnreadableWorkbook("damaged");
    return loadCsv(bytes);
  }
  const { read } = await import("@e965/xlsx");
  try {
    // `dateNF` is for dates in the default format, which follows the reader's country. By itself the library would
    // write "3/5/26".
    const options = { dense: true, cellStyles: true, cellNF: true, dateNF: "yyyy/m/d" };
    // A web page is decoded here, because the library would read it as UTF-8 whatever its encoding.
    const source = isPage ? read(decodePage(bytes), { ...options, type: "string" }) : read(bytes, options);
    return convertPlainWorkbook(source);
  } catch (cause) {
    throw new UnreadableWorkbook("damaged", cause);
  }
}

/** Decodes a web page in the encoding that it names, unless that turns out to be wrong. */
function decodePage(bytes: Uint8Array): string {
  const head = new TextDecoder("latin1").decode(bytes.subarray(0, 4096));
  const [, named] = /(?:charset|encoding)\s*=\s*["']?(?!utf)([\w-]+)/i.exec(head) ?? [];
  try {
    return decodeText(bytes, named).trimStart();
  } catch {
    return decodeText(bytes).trimStart();
  }
}

/**
 * Whether the file is a workbook of a format from before 2007: a container file, or one of the bare streams from before
 * 1995.
 */
function isOldWorkbook(bytes: Uint8Array): boolean {
  const isContainer = [0xd0, 0xcf, 0x11, 0xe0].every((byte, at) => bytes[at] === byte);
  const isStream = bytes[0] === 0x09 && [0, 2, 4, 8].includes(bytes[1] ?? -1);
  return isContainer || isStream;
}
