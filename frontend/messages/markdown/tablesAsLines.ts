/** For previews in plain text: each row of a Markdown table as a line of its cells. */
export function tablesAsLines(markdown: string): string {
  return (
    markdown
      // The line between a table's head and its rows.
      .replace(/^(?=.*\|)(?=.*-)[-:| \t]+$\n?/gm, "")
      .replace(/^[ \t]*\|(.*)$/gm, (_, row: string) =>
        row
          .split("|")
          .map((cell) => cell.trim())
          .filter(Boolean)
          .join(" · "),
      )
  );
}
