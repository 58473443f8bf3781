interface Piece {
  index: number;
  /** The piece itself, as a match of a pattern has it. */
  0: string;
}

/** The text without these pieces, which stand in its order. Blanks are closed up there alone: elsewhere they may be a table's. */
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

/** Without empty lines around it. What stands before the first word may be a table's empty cell. */
export function withoutBlankEdges(text: string): string {
  return text.trimEnd().replace(/^\s*\n/, "");
}
