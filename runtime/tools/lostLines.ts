const MOST_NAMED = 8;
const LONGEST = 80;

/** Names the lines that a new text leaves out without putting others in their place: models forget some of a long list. */
export function lostLines(text: string, present: string): string {
  const before = linesOf(present);
  const now = linesOf(text);
  const gone = [...before.difference(now)];
  if (gone.length <= now.difference(before).size) return "";
  const named = gone.slice(0, MOST_NAMED).map((line) => `\n${line.slice(0, LONGEST)}`);
  const rest = gone.length > named.length ? `\n… and ${gone.length - named.length} more` : "";
  return `\n\n[Lines that are gone from it. Put back what should have stayed:${named.join("")}${rest}]`;
}

function linesOf(text: string): Set<string> {
  const lines = text.split("\n").map((line) => line.trim());
  return new Set(lines.filter((line) => /[\p{L}\p{N}]/u.test(line)));
}
