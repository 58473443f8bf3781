const SOURCE_LINE = /^>\s*(?:来源|Source)[:：](.*)$/i;

/**
 * Yields the lines one by one, so that a caller that needs only the first lines of a long text does not have to split
 * all of it.
 */
export function* linesOf(text: string): Generator<string> {
  for (let start = 0; start <= text.length; ) {
    const lineFeed = text.indexOf("\n", start);
    const end = lineFeed < 0 ? text.length : lineFeed;
    yield text.slice(start, text[end - 1] === "\r" ? end - 1 : end);
    start = end + 1;
  }
}

/** Yields each line, and whether it belongs to a fenced code block. The lines with the fences belong to it too. */
export function* markFences(text: string): Generator<{ line: string; isFenced: boolean }> {
  let fence = "";
  for (const line of linesOf(text)) {
    const [, marks = "", rest = ""] = /^ {0,3}(`{3,}|~{3,})(.*)$/.exec(line) ?? [];
    const wasOpen = fence !== "";
    if (wasOpen) {
      if (marks.startsWith(fence) && rest.trim() === "") fence = "";
    } else if (!(marks.startsWith("`") && rest.includes("`"))) fence = marks;
    yield { line, isFenced: wasOpen || fence !== "" };
  }
}

export function headingOf(line: string): string | undefined {
  return /^#[ \t]+(\S.*)$/.exec(line)?.[1]?.trim();
}

/** The text of the first "# " heading. In a code block, "#" begins a comment, so lines there don't count. */
export function firstHeading(text: string): string | undefined {
  for (const { line, isFenced } of markFences(text.replace(/^\uFEFF/, ""))) {
    const heading = isFenced ? undefined : headingOf(line);
    if (heading) return heading;
  }
  return undefined;
}

/** The sources that a text names in lines such as "> 来源：…" or "> Source: …". */
export function quotedSources(text: string): string[] {
  return [...linesOf(text)].flatMap((line) => SOURCE_LINE.exec(line)?.[1]?.trim() || []);
}

export function withoutSourceLines(text: string): string {
  return [...linesOf(text)].filter((line) => !SOURCE_LINE.test(line)).join("\n");
}

export function isMarkdownFile(name: string): boolean {
  return /\.md$/i.test(name);
}

export function withoutMarkdownEnding(name: string): string {
  return name.replace(/\.md$/i, "");
}
