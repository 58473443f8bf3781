/** A text between two gaps of a line that may separate the cells of a table. */
export interface Cell {
  text: string;
  /** The distance to the cell before it, as a multiple of the font size. */
  gap: number;
  start: number;
  end: number;
}

export interface Line {
  text: string;
  /** The number of empty table cells before the first text of the line. */
  emptyCells: number;
  start: number;
  end: number;
  cells: Cell[];
  y: number;
  size: number;
}

/** A column of a table: how far its cells reach to the left and right, and the rows that have a text in it. */
interface Column {
  start: number;
  end: number;
  rows: Set<Line>;
}

/** The lines of a table, which may go on over several pages, and the columns that it has on its first page. */
interface Table {
  lines: Line[];
  columns: readonly Column[];
}

/**
 * Adds a tab for each empty cell of a table. A PDF has nothing at an empty cell, so without the tab the next text would
 * move into its column. A rule that is changed for one document easily spoils others: `pdfTables.test.ts` checks many
 * different pages.
 */
export function keepEmptyCells(pages: readonly (readonly Line[])[]): void {
  const rows = new Set(pages.flatMap((lines) => rowsOf(lines)));
  const tables = new Set<Table>();
  let onPageBefore: Table[] = [];
  for (const page of pages) {
    onPageBefore = tablesOf(page, rows).map((lines) => {
      const columns = columnsOf(lines, rows);
      // A table that continues from the page before is recognised by its columns, because only its first page may have
      // the headings.
      const begun = onPageBefore.findLast((table) => areInLine(columns, table.columns));
      begun?.lines.push(...lines);
      return begun ?? { lines, columns };
    });
    for (const table of onPageBefore) tables.add(table);
  }
  for (const { lines } of tables) writeTable(lines, rows);
}

/** Whether each cell lines up with one of those above it: at the left edge, at the right edge or in the middle. */
function areInLine(cells: readonly (Cell | Column)[], above: readonly (Cell | Column)[]): boolean {
  const isInLine = ({ start, end }: Cell | Column) =>
    above.some((other) => {
      const [left, right] = [other.start - start, other.end - end];
      return [left, right, left + right].some((distance) => Math.abs(distance) < 1);
    });
  return cells.length > 1 && cells.every(isInLine);
}

/**
 * Finds the rows of tables by gaps that are wider than any space between words. A line next to such a row is a row as
 * well if it has several cells: after a long name, the gap may be no wider than a space.
 */
function rowsOf(lines: readonly Line[]): Line[] {
  const isWide = (line?: Line) => line?.text.includes("\t");
  const isRow = (line: Line, place: number) =>
    isWide(line) || (line.cells.length > 1 && (isWide(lines[place - 1]) || isWide(lines[place + 1])));
  return lines.filter(isRow);
}

/**
 * Divides the lines of a page into tables. A table begins with its fullest row, which has a cell in every column, and
 * takes in the rows below and above as long as they fit. The nearest rows of a neighbouring table may fit too, so it
 * ends at the heading of that table, or at the space between the two.
 */
function tablesOf(lines: readonly Line[], allRows: ReadonlySet<Line>): Line[][] {
  const rows = lines.filter((line) => allRows.has(line));
  const spaces = spacesAbove(lines);
  const headings = new Set(rows.filter((_, place) => isNextHeading(rows, place)));
  const tables = new Map<Line, Line>();
  const byFullness = [...rows.entries()].sort(
    ([, { cells }], [, other]) => other.cells.length - cells.length,
  );
  for (const [place, fullest] of byFullness) {
    if (tables.has(fullest)) continue;
    const columns: Column[] = [];
    const [below, above] = [rows.slice(place), rows.slice(0, place).reverse()];
    let usual = 0;
    for (const side of [below, above]) {
      const fitting: Line[] = [];
      let near = fullest;
      let [end, widest] = [Number.POSITIVE_INFINITY, 0];
      for (const row of side) {
        const isElsewhere = side === below ? row.y > near.y : row.y < near.y;
        if (tables.has(row) || isElsewhere || !isAlike(row, near)) break;
        if (row !== fullest && headings.has(side === below ? row : near)) break;
        const space = row === fullest ? 0 : (spaces.get(side === below ? row : near) ?? 0);
        usual ||= space;
        // A row that does not fit belongs to the neighbouring table, and so may some rows before it. So this table then
        // ends at a wide space: above its fullest row at the widest one, below that row at the last one, because an
        // earlier one may only set a total apart.
        const isWide = space > 1.2 * Math.max(usual, side === below ? 0 : widest);
        if (isWide) [end, widest] = [fitting.length, space];
        if (!fits(row, columns)) {
          fitting.length = Math.min(fitting.length, end);
          break;
        }
        addRow(row, columns);
        fitting.push(row);
        near = row;
      }
      for (const row of fitting) tables.set(row, fullest);
    }
  }
  // Of the lines between two tables, those down to the last one with figures belong to the upper table. The rest are
  // the heading of the lower one.
  const starts = [0];
  for (const [place, row] of rows.entries()) {
    const above = rows[place - 1];
    if (!above || tables.get(above) === tables.get(row)) continue;
    const first = lines.indexOf(above) + 1;
    const between = lines.slice(first, lines.indexOf(row));
    // Whether a line has figures as in a table's row. A single text must be a mere figure, such as a total that has no
    // word beside it.
    const isOfFigures = ({ cells, text }: Line) =>
      /\d/.test(text) && (cells.length > 1 || !/\p{L}/u.test(text));
    starts.push(first + 1 + between.findLastIndex(isOfFigures));
  }
  return starts.map((start, place) => lines.slice(start, starts[place + 1]));
}

/**
 * Whether this row is the heading of another table than the rows above it. A heading stands nearer to its own rows than
 * to the table above. Besides, one of its cells and the figure below it would fall into different columns of that
 * table.
 */
function isNextHeading(rows: readonly Line[], place: number): boolean {
  const [above, row, below] = [-1, 0, 1].map((distance) => rows[place + distance]);
  if (!above || !row || !below || row.cells.length !== below.cells.length) return false;
  const isNearer = above.y - row.y > row.y - below.y + 1;
  if (!isNearer || /\d/.test(row.text) || !/\d/.test(below.text)) return false;
  const isParted = ({ cells }: Line) =>
    row.cells.some((heading, column) => {
      const figure = below.cells[column] as Cell;
      const [one, other] = [heading, figure].map((cell) => cells.findIndex((each) => isBelow(cell, each)));
      return one !== other && one !== -1 && other !== -1;
    });
  const rowsAbove = rows.slice(0, place);
  const cellsAbove = rowsAbove.flatMap(({ cells }) => cells);
  return rowsAbove.some(isParted) && !areInLine(row.cells, cellsAbove);
}

/**
 * How far each line stands below the lowest line before it. That need not be the previous line: beside a name of
 * several lines, the figures begin at the top again.
 */
function spacesAbove(lines: readonly Line[]): ReadonlyMap<Line, number> {
  const spaces = new Map<Line, number>();
  let lowest = Number.POSITIVE_INFINITY;
  for (const line of lines) {
    spaces.set(line, Math.max(0, lowest - line.y));
    lowest = Math.min(lowest, line.y);
  }
  return spaces;
}

/**
 * Whether two lines can belong to the same table. The headings above its rows, and its totals, may have another font
 * size than the rows. But if the lower line is a heading, a line of another size above it is not part of the table.
 */
function isAlike(line: Line, near: Line): boolean {
  const lower = line.y > near.y ? near : line;
  const isSized = /\d/.test(lower.text) || Math.abs(near.size / line.size - 1) < 0.2;
  return isSized && isLabelled(near) === isLabelled(line);
}

/** Whether the line can be a row of a table with these columns: no column may get two of its cells. */
function fits(line: Line, columns: readonly Column[]): boolean {
  const isShared = (column: Column) => line.cells.filter((cell) => isBelow(cell, column)).length > 1;
  return !columns.some(isShared);
}

/**
 * Whether the line consists of labels and their texts, such as "Buyer: Meyer" above the table of an invoice, or "Bank:
 * …" below it. A total may have a colon too, but has a figure beside it and no text.
 */
function isLabelled({ cells }: Line): boolean {
  const [labels = [], texts = []] = [0, 1].map((first) => cells.filter((_, place) => place % 2 === first));
  return labels.every(({ text }) => /[:：]$/.test(text)) && texts.some(({ text }) => /\p{L}/u.test(text));
}

function isBelow(one: Cell | Column, other: Cell | Column): boolean {
  return one.start < other.end && other.start < one.end;
}

function addRow(row: Line, columns: Column[]): void {
  for (const cell of row.cells) {
    const [column, another] = columns.filter((each) => isBelow(cell, each));
    if (!column) columns.push({ start: cell.start, end: cell.end, rows: new Set([row]) });
    else if (!another) {
      column.start = Math.min(column.start, cell.start);
      column.end = Math.max(column.end, cell.end);
      column.rows.add(row);
    }
  }
}

function columnsOf(table: readonly Line[], rows: ReadonlySet<Line>): Column[] {
  const columns: Column[] = [];
  // Begins with the rows that have the most cells. In others, a quantity and its unit may be one text, which reaches
  // over two columns.
  const fullest = table
    .filter((line) => rows.has(line))
    .sort((one, other) => other.cells.length - one.cells.length);
  for (const row of fullest) addRow(row, columns);
  return wholeColumns(columns);
}

function writeTable(table: readonly Line[], rows: ReadonlySet<Line>): void {
  const columns = columnsOf(table, rows);
  for (const line of table) {
    // If the first cell of a row takes several lines, its other cells may stand on lines of their own. Those begin to
    // the right of the first column.
    const isCell = columns[0] && line.start >= columns[0].end;
    if (!rows.has(line) && !isCell) continue;
    const texts: string[] = [];
    for (const cell of line.cells) {
      // A short heading may not reach over the figures of its column, so each cell goes into the nearest column.
      const gaps = columns.map((each) => Math.max(0, each.start - cell.end, cell.start - each.end));
      const column = gaps.indexOf(Math.min(...gaps));
      texts[Math.max(texts.length, column)] = cell.text;
    }
    line.emptyCells = texts.findIndex((text) => text !== undefined);
    line.text = texts.slice(line.emptyCells).join("\t");
  }
}

/**
 * Returns the columns from left to right. Neighbours that never both have a cell in the same row are joined: they are a
 * heading and the figures below it, which don't overlap.
 */
function wholeColumns(columns: Column[]): Column[] {
  const whole: Column[] = [];
  for (const column of columns.sort((one, other) => one.start - other.start)) {
    const last = whole.at(-1);
    if (!last || [...column.rows].some((row) => last.rows.has(row))) whole.push(column);
    else {
      last.end = column.end;
      for (const row of column.rows) last.rows.add(row);
    }
  }
  return whole;
}
