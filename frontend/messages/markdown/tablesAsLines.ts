/** Turns each row of a Markdown table into a line with its cells, for previews in plain text. */
export function tablesAsLines(markdown: string): string {
  return (
    markdown
      // Removes the line between a table's head and its rows.
      .replace(/^(?=.*\|)(?=.*-)[-:| \t]+$\n?/gm, "")
      .replace(/^[ \t]*\|(.*)$/gm, (_, row: string) =>
        row
          .replace(/<br ?\/?>/gi, " ")
          .split(/(?<!\\)\|/)
          .map((cell) => cell.replaceAll("\\|", "|").trim())
          .filter(Boolean)
          .join(" · "),
      )
  );
}
