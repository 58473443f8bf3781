/** The texts of slides or pages under their numbers. One without text is left out, and still counts. */
export function numberedSections(texts: readonly string[]): string {
  return texts
    .flatMap((text, index) => (text.trim() ? `## 第 ${index + 1} 页\n\n${text.trim()}` : []))
    .join("\n\n");
}
