const CODE_BLOCK = /^[ \t]*```.*\n([\s\S]*?)^[ \t]*```[ \t]*$\n?/m;

/**
 * Converts Markdown for platforms that would show its signs. Signs that only format text are removed. Those that may
 * mean something stay, as in "20*30*40 cm", "~~9.5~~ 9.2 dollars" and "> 500 pieces".
 */
export function plainTextOf(markdown: string): string {
  return markdown
    .split(CODE_BLOCK)
    .map((part, place) => (place % 2 === 1 ? part : withoutSigns(part)))
    .join("");
}

function withoutSigns(text: string): string {
  return (
    text
      // Removes the line between a table's head and its rows.
      .replace(/^(?=.*\|)(?=.*--)[-:| \t]+$\n?/gm, "")
      .replace(/^[ \t]*\|[ \t]*(.*?)[ \t]*\|[ \t]*$/gm, "$1")
      .replace(/<br ?\/?>/gi, " ")
      .replace(/^#{1,6} +/gm, "")
      .replace(/^([ \t]*)[-*] +/gm, "$1• ")
      .replace(/\*\*(.+?)\*\*/g, "$1")
      .replace(/(?<![\p{L}\p{N}*])\*(?![\s*])([^*\n]+)(?<!\s)\*(?![\p{L}\p{N}*])/gu, "$1")
      .replace(/`([^`\n]+)`/g, "$1")
      .replace(/!?\[([^[\]\n]+)\]\(([^()\s]+)\)/g, (_, label, url) =>
        label === url ? url : `${label} (${url})`,
      )
  );
}
