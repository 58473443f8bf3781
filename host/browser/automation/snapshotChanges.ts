const MOST_CHANGES = 100;

/** Compares two snapshots of a page: which lines were added, and which removed. */
export function snapshotChanges(before: string, current: string) {
  return {
    changed: current !== before,
    added: linesLacking(current, before),
    removed: linesLacking(before, current),
    current,
  };
}

function linesLacking(text: string, other: string): string[] {
  const known = new Set(other.split("\n"));
  return text
    .split("\n")
    .filter((line) => line && !known.has(line))
    .slice(0, MOST_CHANGES);
}
