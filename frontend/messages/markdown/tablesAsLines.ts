/** For previews in plain text: each row of a Markdown table as a line of its cells. */
export function tablesAsLines(markdown: string): string {
  return (
    markdown
      // The line between a table's head and its rows.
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
