import type { ICellData } from "@univerjs/core";
import type { Workbook } from "../../../../shared/workbook/readWorkbook.ts";
import { parseSpreadsheetLink } from "../../../grid/search/spreadsheetLink.ts";

const HYPERLINK = 0;

export function linkOf(cell: ICellData | null | undefined): string | undefined {
  return cell?.p?.body?.customRanges?.find(({ properties }) => properties?.url)?.properties?.url;
}

/** Whether a text is the address to which its link leads. This is mostly so with mail addresses. */
export function isAddressOf(text: string, link: string): boolean {
  const [written, meant] = [text, link].map((address) =>
    address
      .replace(/^(mailto|https?):\/*/i, "")
      .replace(/\/$/, "")
      .toLowerCase(),
  );
  return written === meant;
}

/** A text that is a link as a whole, in the form in which the editor keeps its own links. */
export function linkedText(text: string, link: string, { sheets }: Workbook): ICellData["p"] {
  const target = parseSpreadsheetLink(link);
  const sheet = sheets.findIndex(({ name }) => target.kind === "internal" && name === target.sheetName);
  const url = target.kind === "internal" ? `#gid=${sheet}&range=${target.cell}` : target.address;
  const lines = text.replaceAll("\n", "\r");
  const dataStream = `${lines}\r\n`;
  const paragraphs = [...dataStream.matchAll(/\r/g)].map(({ index }) => ({ startIndex: index }));
  const range = { startIndex: 0, endIndex: text.length - 1, rangeId: "link", rangeType: HYPERLINK };
  return {
    id: "linked",
    documentStyle: {},
    body: {
      dataStream,
      paragraphs: paragraphs as never,
      sectionBreaks: [{ startIndex: dataStream.length - 1 }] as never,
      customRanges: [{ ...range, properties: { url } }],
    },
  };
}
