import { plainTextOf } from "./plainTextOf.ts";

/** As many columns of letters as fit into a chat beside its other panes. */
const MOST_COLUMNS = 72;

const LINE = /^[ \t]*\|?[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?[ \t]*$/;

/** For chats that know no tables: a narrow one is drawn with letters of one width, of a wide one every row is a line. */
export function drawTables(markdown: string): string {
  const lines = markdown.split("\n");
  const drawn: string[] = [];
  let isCode = false;
  for (let place = 0; place < lines.length; place++) {
    const line = lines[place] ?? "";
    if (line.trim().startsWith("```")) isCode = !isCode;
    const next = lines[place + 1] ?? "";
    if (isCode || !line.includes("|") || !next.includes("|") || !LINE.test(next)) {
      drawn.push(line);
      continue;
    }
    const rows = [cellsOf(line)];
    for (place++; lines[place + 1]?.includes("|"); place++) rows.push(cellsOf(lines[place + 1] ?? ""));
    drawn.push(...draw(rows));
  }
  return drawn.join("\n");
}

function cellsOf(row: string): string[] {
  const inner = row.trim().replace(/^\||(?<!\\)\|$/g, "");
  return inner.split(/(?<!\\)\|/).map((cell) => plainTextOf(cell.replaceAll("\\|", "|")).trim());
}

function draw([head = [], ...rows]: string[][]): string[] {
  const widths = head.map((_, column) =>
    Math.max(...[head, ...rows].map((cells) => widthOf(cells[column] ?? ""))),
  );
  if (widths.reduce((sum, width) => sum + width + 2, -2) > MOST_COLUMNS) {
    return rows.map(([first = "", ...others]) => {
      const named = others.map((cell, place) => cell && `${head[place + 1]}: ${cell}`).filter(Boolean);
      return `- ${[first && `**${first}**`, ...named].filter(Boolean).join(" · ")}`;
    });
  }
  const lineOf = (cells: string[]) =>
    widths
      .map((width, column) => {
        const cell = cells[column] ?? "";
        return cell + " ".repeat(width - widthOf(cell));
      })
      .join("  ")
      .trimEnd();
  return [
    "```",
    lineOf(head),
    widths.map((width) => "-".repeat(width)).join("  "),
    ...rows.map(lineOf),
    "```",
  ];
}

/** Chinese characters are as wide as two letters. */
function widthOf(text: string): number {
  return [...text].reduce(
    (width, character) => width + (/[\u1100-\u115f\u2e80-\uffdc]/.test(character) ? 2 : 1),
    0,
  );
}
