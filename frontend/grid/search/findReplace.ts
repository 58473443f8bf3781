import type { GridSheetData } from "../sheetRecord.ts";

/** The row is a stored one. */
export interface Match {
  sheetIndex: number;
  ri: number;
  ci: number;
}

export interface SearchOptions {
  matchCase?: boolean;
  /** The query must be the cell's whole text. */
  wholeCell?: boolean;
  allSheets?: boolean;
}

type Sheets = readonly Pick<GridSheetData, "rows">[];

/** One pattern finds and replaces, so the two cannot disagree about letter case. */
function patternOf(query: string, { matchCase, wholeCell }: SearchOptions): RegExp {
  const literal = query.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  return new RegExp(wholeCell ? `^${literal}$` : literal, matchCase ? "g" : "gi");
}

/** Sheet by sheet, row by row, from left to right. */
export function findAllInSheets(
  sheets: Sheets,
  query: string,
  options: SearchOptions = {},
  activeSheetIndex = 0,
): Match[] {
  if (query === "") return [];
  const pattern = patternOf(query, options);
  const active = Math.max(0, Math.min(activeSheetIndex, sheets.length - 1));
  const matches: Match[] = [];
  sheets.forEach(({ rows }, sheetIndex) => {
    if (!options.allSheets && sheetIndex !== active) return;
    for (let ri = 0; ri < rows.len; ri++) {
      const cells = rows[ri]?.cells ?? {};
      for (const key in cells) {
        const text = cells[key]?.text;
        if (text && text.search(pattern) >= 0) matches.push({ sheetIndex, ri, ci: Number(key) });
      }
    }
  });
  return matches;
}

/** The first match on the active sheet or after it, else the very first. */
export function findFirstMatch(
  sheets: Sheets,
  query: string,
  options?: SearchOptions,
  activeSheetIndex = 0,
): Match | undefined {
  const matches = findAllInSheets(sheets, query, options, activeSheetIndex);
  return matches.find(({ sheetIndex }) => sheetIndex >= activeSheetIndex) ?? matches[0];
}

export function findNextMatch(
  sheets: Sheets,
  query: string,
  from: Match,
  options?: SearchOptions,
  activeSheetIndex = 0,
  backward = false,
): Match | undefined {
  const matches = findAllInSheets(sheets, query, options, activeSheetIndex);
  const place = matches.findIndex(
    ({ sheetIndex, ri, ci }) => sheetIndex === from.sheetIndex && ri === from.ri && ci === from.ci,
  );
  return backward ? matches.at(Math.max(place, 0) - 1) : matches[(place + 1) % matches.length];
}

/** Changes the record's table of rows, never a row itself: rows are shared with the sheet and its undo steps. */
export function replaceCellText(
  sheets: Sheets,
  { sheetIndex, ri, ci }: Match,
  findText: string,
  replaceText: string,
  options: SearchOptions = {},
): boolean {
  const rows = sheets[sheetIndex]?.rows;
  const row = rows?.[ri];
  const cell = row?.cells[ci];
  if (!rows || !row || !cell?.text || findText === "") return false;
  const text = cell.text.replace(patternOf(findText, options), () => replaceText);
  if (text === cell.text) return false;
  rows[ri] = { ...row, cells: { ...row.cells, [ci]: { ...cell, text } } };
  return true;
}

/** Gives the cells that changed. */
export function replaceAllInSheets(
  sheets: Sheets,
  findText: string,
  replaceText: string,
  options?: SearchOptions,
  activeSheetIndex = 0,
): Match[] {
  return findAllInSheets(sheets, findText, options, activeSheetIndex).filter((match) =>
    replaceCellText(sheets, match, findText, replaceText, options),
  );
}
