import { columnLetters } from "../../../shared/workbook/address.ts";
import { dateKindOf, dateText } from "../../../shared/workbook/dateText.ts";
import { type Cell, cellsOf, readWorkbook } from "../../../shared/workbook/readWorkbook.ts";

/** A few bytes can put a value into the last of 16,384 columns, or one long text into every cell. */
const MOST_CHARACTERS = 20_000_000;

/**
 * A section for each sheet, a line of comma-separated values for each row. For the agent its columns and rows
 * have their names, as in Excel, and a formula without a result stands for itself.
 */
export async function textOfWorkbook(
  bytes: Uint8Array,
  goesOn: () => void,
  isForAgent = false,
): Promise<string> {
  const workbook = await readWorkbook(bytes);
  const patterns = workbook.formats.map(({ numberFormat }) => numberFormat);
  const sections: string[] = [];
  let characters = 0;
  for (const sheet of workbook.sheets) {
    const rows = new Map<number, string[]>();
    for (const cell of cellsOf(workbook, sheet)) {
      const { formula } = cell;
      const lacksResult = cell.value === undefined || (workbook.hasMadeUpZeros && cell.value === 0);
      const text =
        isForAgent && formula && lacksResult ? `=${formula}` : shownText(cell, patterns[cell.format]);
      const field = asField(text);
      if (!field.trim()) continue;
      const fields = rows.get(cell.row) ?? [];
      rows.set(cell.row, fields);
      characters += field.length + cell.column - fields.length;
      if (characters > MOST_CHARACTERS) throw new Error("表格内容过多，无法提取正文");
      fields[cell.column] = field;
    }
    const lines = [...rows].map(([row, fields]) => (isForAgent ? [row + 1, ...fields] : fields).join(","));
    if (isForAgent && lines.length > 0) lines.unshift(headerFor(rows));
    if (lines.length > 0) sections.push(`## 工作表：${sheet.name}\n\n${lines.join("\n")}`);
    goesOn();
  }
  return sections.join("\n\n");
}

function headerFor(rows: ReadonlyMap<number, string[]>): string {
  const width = [...rows.values()].reduce((widest, { length }) => Math.max(widest, length), 0);
  return Array.from({ length: width + 1 }, (_, place) => (place ? columnLetters(place - 1) : "")).join(",");
}

function shownText({ value = "" }: Cell, pattern: string | undefined): string {
  if (typeof value === "boolean") return value ? "1" : "0";
  if (typeof value === "string") return value;
  const kind = dateKindOf(pattern);
  // Files hold 0.58 as 0.57999999999999996. Excel shows fifteen digits.
  return kind ? dateText(value, kind) : String(Number(value.toPrecision(15)));
}

function asField(value: string): string {
  return /[",\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value;
}
