/** The lines of a settings file written by an installer or by hand: trimmed, without blank lines and "#" comments. */
export function contentLines(text: string): string[] {
  return text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "" && !line.startsWith("#"));
}
