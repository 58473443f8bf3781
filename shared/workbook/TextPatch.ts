/** The position of something in a text. */
export interface Span {
  start: number;
  end: number;
}

/** Collects changes to the text of an XML part, in any order. Everything else stays as it is written. */
export class TextPatch {
  readonly #text: string;
  readonly #changes: (Span & { text: string })[] = [];

  constructor(text: string) {
    this.#text = text;
  }

  sourceOf({ start, end }: Span): string {
    return this.#text.slice(start, end);
  }

  replace({ start, end }: Span, text: string): void {
    this.#changes.push({ start, end, text });
  }

  insert(at: number, text: string): void {
    this.#changes.push({ start: at, end: at, text });
  }

  /**
   * Adds content at the end of an element. If the element is a single tag ("<row/>"), it gets an end tag. Call this
   * once for each element.
   */
  append(element: Span, content: string): void {
    const source = this.sourceOf(element);
    if (source.endsWith("/>")) {
      const [, name] = /^<([^\s/>]+)/.exec(source) ?? [];
      this.replace(element, `${source.replace(/\s*\/>$/, ">")}${content}</${name}>`);
    } else this.insert(this.#text.lastIndexOf("<", element.end - 1), content);
  }

  toString(): string {
    // Text inserted at a place comes before the text that replaces what stood there.
    const changes = this.#changes.toSorted((a, b) => a.start - b.start || a.end - b.end);
    const pieces: string[] = [];
    let from = 0;
    for (const { start, end, text } of changes) {
      pieces.push(this.#text.slice(from, start), text);
      from = end;
    }
    return pieces.join("") + this.#text.slice(from);
  }
}
