const MOST_NAMED = 8;
const LONGEST = 240;

/** A note for the model on lines that its new text has lost. Models forget some when they write a long list anew. */
export function lostLines(text: string, present: string): string {
  const before = linesOf(present);
  const now = linesOf(text);
  const added = changesByPlace(now, before);
  const wordsKept = wordsKeptIn([...added.values()].flat(), before);
  const lost = [...changesByPlace(before, now)].flatMap(([place, lines]) => {
    const areFewer = lines.length > (added.get(place)?.length ?? 0);
    return lines.filter((line) => {
      const { own, kept } = wordsKept(line);
      // If at least as many lines are new in this place as are gone, the old ones were probably reworded. Then a line
      // only counts as lost if it had three or more words that no other line had, and none of them is left.
      return areFewer ? kept <= own / 2 : kept === 0 && own > 2;
    });
  });
  if (lost.length === 0) return "";
  const named = lost.slice(0, MOST_NAMED).map((line) => `\n${line.slice(0, LONGEST)}`);
  const rest = lost.length > named.length ? `\n… and ${lost.length - named.length} more` : "";
  return `\n\n[Lines that are gone from it. Put back what should have stayed:${named.join("")}${rest}]`;
}

function linesOf(text: string): Set<string> {
  const lines = text.split("\n").map((line) => line.trim());
  return new Set(lines.filter((line) => /[\p{L}\p{N}]/u.test(line)));
}

/** The lines that are missing in `others`, by the last common line before them. */
function changesByPlace(lines: Set<string>, others: Set<string>): Map<string, string[]> {
  const changes = new Map<string, string[]>();
  let place = "";
  for (const line of lines) {
    if (others.has(line)) place = line;
    else if (!changes.get(place)?.push(line)) changes.set(place, [line]);
  }
  return changes;
}

/** `own` counts the words of an old line that no other old line has, `kept` those of them that a new line has. */
function wordsKeptIn(added: string[], before: Set<string>): (line: string) => { own: number; kept: number } {
  const counts = new Map<string, number>();
  for (const word of [...before].flatMap(wordsOf)) counts.set(word, (counts.get(word) ?? 0) + 1);
  const words = new Set(added.flatMap(wordsOf));
  return (line) => {
    const own = wordsOf(line).filter((word) => counts.get(word) === 1);
    return { own: own.length, kept: own.filter((word) => words.has(word)).length };
  };
}

function wordsOf(line: string): string[] {
  return [...new Set(line.match(/[\p{L}\p{N}@.,-]+/gu))];
}
