const GAP = "\n[… left out here: too long to read at once …]\n";

/** The beginning and the end of a text that is longer than `length`. */
export function shortened(text: string, length: number): string {
  if (text.length <= length) return text;
  const half = Math.floor(length / 2);
  return text.slice(0, half) + GAP + text.slice(text.length - half);
}
