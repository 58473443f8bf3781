/** The lines of a file that an installer or a person wrote: trimmed, without blank ones and "#" comments. */
export function contentLines(text: string): string[] {
  return text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "" && !line.startsWith("#"));
}
