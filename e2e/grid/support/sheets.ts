/*
 * Builds the sheet records that tests load into a grid or a model. The basis is sheetOf, which
 * turns lines of texts into a row table; quotation feeds it a large sample and adds a picture,
 * whose PNG is encoded in memory. Cells refer to styles by index, so a list of styles and the
 * cells that use it have to be made together.
 */
import { PNG } from "pngjs";
import type {
  CellStyle,
  GridSheetData,
  ImageRecord,
  LineStyle,
  RowTable,
} from "../../../frontend/grid/sheetRecord.ts";

/** A cell is its text, or its text and the index of its style. */
type Entry = string | [text: string, style: number];

/**
 * An empty text gives no cell but keeps its column: ["a", "", "c"] yields cells 0 and 2. An entry
 * with a style is kept even if its text is empty. What is in rest replaces the defaults, the name
 * and rows included.
 */
export function sheetOf(lines: Entry[][], rest: Partial<GridSheetData> = {}): GridSheetData {
  const rows: RowTable = { len: lines.length };
  lines.forEach((line, ri) => {
    const cells = line.map((entry) =>
      typeof entry === "string" ? { text: entry } : { text: entry[0], style: entry[1] },
    );
    rows[ri] = { cells: Object.fromEntries([...cells.entries()].filter(([ci]) => line[ci] !== "")) };
  });
  return { name: "Sheet1", rows, ...rest };
}

/** Twice as wide as high. */
export function picture(anchor: ImageRecord["anchor"]): ImageRecord {
  const png = new PNG({ width: 40, height: 20 });
  // The four bytes of one opaque pixel, repeated over the whole image.
  png.data.fill(Buffer.from([217, 119, 87, 255]));
  return {
    id: "img_0",
    imageId: 0,
    extension: "png",
    base64: PNG.sync.write(png).toString("base64"),
    anchor,
  };
}

/** A quotation with every kind of style, format, border and mark. */
export function quotation(): GridSheetData {
  const styles: CellStyle[] = [];
  // push returns the new length, so one less is the index of the style just added: 0 for the first
  // call. Equal styles are not merged.
  const styled = (text: string, style: CellStyle): Entry => [text, styles.push(style) - 1];
  const heading = (text: string) => styled(text, { font: { bold: true }, bgcolor: "#dbeafe" });
  const boxed = (line: LineStyle) => {
    const side = [line, "#b91c1c"] as const;
    return styled(line, { border: { top: side, right: side, bottom: side, left: side } });
  };
  const money = (text: string, format: CellStyle["format"]) => styled(text, { format, align: "right" });
  // Here ri is the row number as formulas write it, counted from 1, and must match the place of
  // the line below. With 2, the amount is =C2*D2, which is 1200 × 2.35 = 2820.
  const item = (code: string, name: string, count: string, price: string, ri: number): Entry[] => [
    code,
    name,
    money(count, "number_plain"),
    money(price, "usd"),
    money(`=C${ri}*D${ri}`, "number"),
    money("0.1012", "percent"),
    money(`=E${ri}*7.2`, "rmb"),
    money("", "eur"),
  ];
  // The lines are evaluated before the options, but both share the one styles array. The options
  // address lines by position, so a line put in between shifts them all: "D12:F12" starts at the
  // text with "FOB Ningbo", and the link's key "12_0" counts from 0 and means A13.
  const sheet = sheetOf(
    [
      ["货号", "品名", "数量", "单价", "金额", "折扣", "人民币", "欧元"].map(heading),
      item("HT-1001", "活动扳手 8 寸", "1200", "2.35", 2),
      item("HT-1002", "Combination pliers, chrome vanadium", "800", "3.1", 3),
      item("FS-2040", "六角螺栓 M8×40", "50000", "0.042", 4),
      [
        "",
        styled("合计", { font: { bold: true } }),
        "",
        "",
        styled("=SUM(E2:E4)", { format: "usd", align: "right", font: { bold: true } }),
      ],
      [],
      ["", boxed("thin"), "", boxed("medium"), "", boxed("thick")],
      [],
      ["", boxed("dashed"), "", boxed("dotted"), "", boxed("double")],
      [],
      [
        styled("italic", { font: { italic: true } }),
        styled("underline", { underline: true }),
        styled("strike", { strike: true }),
        styled("13 pt", { font: { size: 13, name: "Georgia" }, color: "#15803d" }),
        styled("on dark", { bgcolor: "#1d4ed8", align: "center" }),
        "=1/0",
        "=A1&B1",
      ],
      [
        styled("top", { valign: "top" }),
        styled("付款方式：T/T 30% 预付，余款见提单副本付清", { textwrap: true }),
        styled("bottom", { valign: "bottom", underline: true }),
        styled("FOB Ningbo\n有效期 30 天", { align: "center", bgcolor: "#fef9c3" }),
      ],
      ["官网", "not a mail", "2026-03-15", "FOB"],
    ],
    {
      name: "报价单",
      styles,
      cols: { len: 8, 1: { width: 170 }, 4: { width: 120 }, 6: { width: 130 } },
      merges: ["D12:F12"],
      freeze: "B2",
      autofilter: { ref: "A1:H4", filters: [] },
      hyperlinks: { "12_0": { link: "https://example.com", tooltip: "Our site" } },
      validations: [
        { refs: ["B13"], mode: "cell", type: "email", required: false, value: "" },
        { refs: ["C13"], mode: "cell", type: "date", required: false, operator: "gt", value: "2026-01-01" },
        { refs: ["D13"], mode: "cell", type: "list", required: false, value: "EXW,FOB,CIF" },
      ],
      images: [picture({ col: 6.2, row: 6, width: 160, height: 80 })],
    },
  );
  // Indexes count from 0 here: this is row 12, with the wrapped text, and the next statement locks
  // A2.
  Object.assign(sheet.rows[11] ?? {}, { height: 64 });
  Object.assign(sheet.rows[1]?.cells[0] ?? {}, { editable: false });
  return sheet;
}
