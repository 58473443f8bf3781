import { formatAddress, parseAddress } from "../../../shared/workbook/address.ts";
import { AutoFilter } from "../cells/AutoFilter.ts";
import type { CellRange } from "../cells/CellRange.ts";
import { Cols } from "../cells/Cols.ts";
import { Merges } from "../cells/Merges.ts";
import { Rows } from "../cells/Rows.ts";
import { RowView } from "../cells/RowView.ts";
import { Styles } from "../cells/Styles.ts";
import { Validations } from "../cells/Validations.ts";
import type { GridSettings } from "../settings.ts";
import type { Cell, GridSheetData, Hyperlink, ImageRecord, Picture } from "../sheetRecord.ts";

/** Everything of a sheet that undo restores. The undo steps share each part until a change replaces it. */
export interface SheetContent {
  rows: Rows;
  cols: Cols;
  styles: Styles;
  /** Counted in stored rows, not as a sort shows them. So are the links, the validations and the filter. */
  merges: Merges;
  freeze: readonly [rows: number, columns: number];
  autoFilter: AutoFilter | undefined;
  rowView: RowView;
  hyperlinks: ReadonlyMap<string, Hyperlink>;
  validations: Validations;
  images: readonly ImageRecord[];
  backgroundImage: Picture | undefined;
  sheetProtection: object | undefined;
}

export function emptyContent({ row, col, style }: GridSettings): SheetContent {
  return {
    rows: new Rows(row.len),
    cols: new Cols({ len: col.len }),
    styles: new Styles([], style),
    merges: new Merges(),
    freeze: [0, 0],
    autoFilter: undefined,
    rowView: RowView.plain,
    hyperlinks: new Map(),
    validations: new Validations(),
    images: [],
    backgroundImage: undefined,
    sheetProtection: undefined,
  };
}

/** A copy that may be changed without touching the original. */
export function forkContent(content: SheetContent): SheetContent {
  return { ...content, rows: content.rows.fork() };
}

export function isSameContent({ rows, ...parts }: SheetContent, other: SheetContent): boolean {
  return (
    rows.cellStamp === other.rows.cellStamp &&
    rows.sizeStamp === other.rows.sizeStamp &&
    Object.entries(parts).every(([name, part]) => part === other[name as keyof SheetContent])
  );
}

export function growContent(content: SheetContent, rowCount: number, colCount: number): void {
  content.rows.growTo(rowCount);
  content.cols = content.cols.grownTo(colCount);
}

/** Replaces the parts of the content that the record has. The record is never changed, not even by later edits. */
export function loadRecord(
  content: SheetContent,
  record: Partial<GridSheetData>,
  settings: GridSettings,
): void {
  if (record.rows) content.rows = Rows.from(record.rows);
  if (record.cols) content.cols = new Cols(record.cols);
  if (record.styles) content.styles = new Styles(record.styles, settings.style);
  if (record.merges) content.merges = Merges.from(record.merges);
  if (record.validations) content.validations = Validations.from(record.validations);
  if (record.autofilter) content.autoFilter = AutoFilter.from(record.autofilter);
  if (record.sheetProtection) content.sheetProtection = record.sheetProtection;
  if (record.freeze) {
    const [columns, rows] = parseAddress(record.freeze) ?? [0, 0];
    content.freeze = [rows, columns];
  }
  if ("hyperlinks" in record) content.hyperlinks = new Map(Object.entries(record.hyperlinks ?? {}));
  if ("images" in record) content.images = record.images ?? [];
  if ("backgroundImage" in record) content.backgroundImage = record.backgroundImage ?? undefined;
  growContent(content, settings.row.len, settings.col.len);
  for (const { lastRow, lastCol } of content.merges.list) growContent(content, lastRow + 1, lastCol + 1);
}

export function withSpan(cell: Cell | undefined, area: CellRange): Cell {
  return { ...cell, merge: [area.rowCount - 1, area.colCount - 1] };
}

/** The sheet as plain data. It shares its row objects with the sheet: a caller must copy a row before changing it. */
export function toRecord(name: string, content: SheetContent): GridSheetData {
  const { freeze, hyperlinks, images, backgroundImage, sheetProtection } = content;
  const rows = content.rows.getData();
  for (const area of content.merges.list) {
    const row = rows[area.firstRow];
    const first = withSpan(row?.cells[area.firstCol], area);
    rows[area.firstRow] = { ...row, cells: { ...row?.cells, [area.firstCol]: first } };
  }
  return {
    name,
    freeze: formatAddress(freeze[1], freeze[0]),
    styles: content.styles.list,
    merges: content.merges.getData(),
    rows,
    cols: content.cols.getData(),
    validations: content.validations.getData(),
    autofilter: content.autoFilter?.getData() ?? {},
    ...(hyperlinks.size > 0 && { hyperlinks: Object.fromEntries(hyperlinks) }),
    ...(images.length > 0 && { images }),
    ...(backgroundImage && { backgroundImage }),
    ...(sheetProtection && { sheetProtection }),
  };
}
