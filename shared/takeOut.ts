interface Piece {
  index: number;
  /**
   * The text to remove. It has the index 0 as in the match of a regular expression, so that matches can be passed as
   * they are.
   */
  0: string;
}

/**
 * Removes these pieces, which come in the order of the text, and the surplus blanks around each of them. Other blanks
 * stay, since they may separate the cells of a table.
 */
export function takeOut(text: string, pieces: Iterable<Piece>): string {
  let rest: string | undefined;
  let end = 0;
  for (const { index, 0: piece } of pieces) {
    rest = closedUp(rest, text.slice(end, index));
    end = index + piece.length;
  }
  return closedUp(rest, text.slice(end));
}

function closedUp(before: string | undefined, after: string): string {
  if (before === undefined) return after;
  const [left, right] = [before.replace(/ +$/, ""), after.replace(/^ +/, "")];
  const wereApart = left !== before || right !== after;
  return left + (wereApart && /\S$/.test(left) && /^\S/.test(right) ? " " : "") + right;
}

/**
 * Removes empty lines at both ends. Blanks before the first word stay: they may stand for the empty first cell of a
 * table.
 */
export function withoutBlankEdges(text: string): string {
  return text.trimEnd().replace(/^\s*\n/, "");
}
