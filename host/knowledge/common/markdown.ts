const SOURCE_LINE = /^>\s*(?:来源|Source)[:：](.*)$/i;

/** Gives the lines one after another: a caller that needs only the first ones of a long text does not pay for all. */
export function* linesOf(text: string): Generator<string> {
  for (let start = 0; start <= text.length; ) {
    const lineFeed = text.indexOf("\n", start);
    const end = lineFeed < 0 ? text.length : lineFeed;
    yield text.slice(start, text[end - 1] === "\r" ? end - 1 : end);
    start = end + 1;
  }
}

/** Every line, and whether it belongs to a fenced code block; the fences themselves do. */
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

/** The text of the first level-one heading. A comment in a code block is none. */
export function firstHeading(text: string): string | undefined {
  for (const { line, isFenced } of markFences(text.replace(/^\uFEFF/, ""))) {
    const heading = isFenced ? undefined : headingOf(line);
    if (heading) return heading;
  }
  return undefined;
}

/** What the lines "> 来源：…" of a text name. */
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
