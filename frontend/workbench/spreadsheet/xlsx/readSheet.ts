import { SaxesParser, type SaxesTagPlain } from "saxes";
import type { Span } from "./TextPatch.ts";
import { localName, type XmlElement, XmlTree } from "./xml.ts";

export interface CellFormula {
  /** Without "=". Empty in the followers of a shared formula. */
  text: string;
  kind: "normal" | "shared" | "array" | "dataTable";
  /** Of its first cell: the range that an array formula fills, or that shares the formula. */
  ref?: string;
  /** The number of a shared formula. */
  shared?: string;
}

/** A cell as it stands in the part: a text is mostly a number among the shared ones. */
export interface StoredCell extends Span {
  column: number;
  /** Among the workbook's cell formats. */
  format: number;
  type: string;
  value?: string;
  formula?: CellFormula;
}

export interface StoredRow extends Span {
  row: number;
  /** Where its start tag ends. */
  inside: number;
  /** In points. */
  height?: number;
  hidden: boolean;
  format?: number;
  cells: StoredCell[];
}

export interface StoredSheet {
  rows: StoredRow[];
  /** The element that holds the rows. */
  data: Span;
  /** Everything else, in which that element is empty. */
  root: XmlElement;
}

/** Of "AB12". A sheet has so many addresses that reading one with a pattern takes a good part of the time. */
function columnOf(address: string): number {
  let column = 0;
  for (let at = 0; address.charCodeAt(at) > 64; at++) column = column * 26 + (address.charCodeAt(at) & 31);
  return column - 1;
}

/**
 * Reads a worksheet's part. Rows and cells may leave out their address, and then follow the one before.
 * They are most of the text, so they don't become elements.
 */
export function readSheet(text: string): StoredSheet {
  const tree = new XmlTree();
  const rows: StoredRow[] = [];
  const data = { start: 0, end: 0 };
  const parser = new SaxesParser({ xmlns: false, position: false });
  let inData = false;
  let row: StoredRow | undefined;
  let cell: StoredCell | undefined;
  let field: "value" | "formula" | undefined;
  let phonetic = false;

  const tagStart = () => text.lastIndexOf("<", parser.position - 1);

  const openInData = (name: string, { attributes }: SaxesTagPlain) => {
    if (name === "c" && row) {
      const at = attributes.r === undefined ? undefined : columnOf(attributes.r);
      cell = {
        start: tagStart(),
        end: 0,
        column: at ?? (row.cells.at(-1)?.column ?? -1) + 1,
        format: Number(attributes.s ?? 0),
        type: attributes.t ?? "n",
      };
      row.cells.push(cell);
    } else if (name === "row") {
      row = {
        start: tagStart(),
        inside: parser.position,
        end: 0,
        row: attributes.r === undefined ? (rows.at(-1)?.row ?? -1) + 1 : Number(attributes.r) - 1,
        hidden: attributes.hidden === "1" || attributes.hidden === "true",
        cells: [],
      };
      if (attributes.ht !== undefined) row.height = Number(attributes.ht);
      if (attributes.s !== undefined) row.format = Number(attributes.s);
      rows.push(row);
    } else if (name === "f" && cell) {
      const kind = (attributes.t ?? "normal") as CellFormula["kind"];
      cell.formula = { text: "", kind };
      if (attributes.ref !== undefined) cell.formula.ref = attributes.ref;
      if (attributes.si !== undefined) cell.formula.shared = attributes.si;
      field = "formula";
    } else if (name === "rPh") phonetic = true;
    else if ((name === "v" || name === "t") && cell && !phonetic) {
      cell.value ??= "";
      field = "value";
    }
  };

  const closeInData = (name: string) => {
    field = undefined;
    if (name === "c" && cell) {
      cell.end = parser.position;
      cell = undefined;
    } else if (name === "row" && row) {
      row.end = parser.position;
      row = undefined;
    } else if (name === "rPh") phonetic = false;
  };

  const addText = (text: string) => {
    if (!inData) tree.addText(text);
    else if (field === "value" && cell) cell.value += text;
    else if (field === "formula" && cell?.formula) cell.formula.text += text;
  };

  parser.on("opentag", (tag) => {
    const name = localName(tag.name);
    if (inData) return openInData(name, tag);
    tree.openTag(tag);
    if (name !== "sheetData") return;
    inData = true;
    data.start = tagStart();
  });
  parser.on("closetag", (tag) => {
    const name = localName(tag.name);
    if (inData && name !== "sheetData") return closeInData(name);
    if (inData) data.end = parser.position;
    inData = false;
    tree.closeTag();
  });
  parser.on("text", addText);
  parser.on("cdata", addText);
  parser.write(text).close();
  return { rows, data, root: tree.root };
}
