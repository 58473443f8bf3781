/** The texts of slides or pages under their numbers. One without text is left out, and still counts. */
export function numberedSections(texts: readonly string[]): string {
  return texts
    .flatMap((text, index) => (text.trim() ? `## 第 ${index + 1} 页\n\n${text.trim()}` : []))
    .join("\n\n");
}

export function cleanExtractedText(text: string): string {
  return text
    .replaceAll("\0", "")
    .split(/\r\n?|\n/)
    .map((line) => line.trimEnd())
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}
