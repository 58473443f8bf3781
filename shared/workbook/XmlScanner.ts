import type { Span } from "./TextPatch.ts";

export interface XmlListener {
  /** Names come without their namespace prefix, since each program chooses its own prefixes. */
  onOpen(name: string, tag: XmlScanner): void;
  onClose(name: string, tag: Span): void;
  onText(text: string): void;
}

const codeOf = (sign: string) => sign.charCodeAt(0);
const [SPACE, SLASH, EQUALS, CLOSING, COLON] = [
  codeOf(" "),
  codeOf("/"),
  codeOf("="),
  codeOf(">"),
  codeOf(":"),
];
const SIGNS: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

/**
 * Reads an XML part from end to end and reports where each tag stands. A sheet can have millions of tags, and objects
 * for their attributes would take most of the time. So an attribute becomes a text only when somebody asks for it.
 */
export class XmlScanner implements Span {
  readonly #text: string;
  /** Where the current tag begins and ends. */
  start = 0;
  end = 0;
  /** The beginning and end of each attribute's name and value, one after the other. */
  readonly #places: number[] = [];
  #placeCount = 0;

  constructor(text: string) {
    this.#text = text;
  }

  scan(listener: XmlListener): void {
    const text = this.#text;
    const open: string[] = [];
    while (this.end < text.length) {
      const start = text.indexOf("<", this.end);
      if (start > this.end && open.length > 0) listener.onText(decode(text.slice(this.end, start)));
      if (start < 0) break;
      this.start = start;
      const next = text[start + 1];
      if (next === "!" || next === "?") {
        const isText = text.startsWith("<![CDATA[", start);
        const closing = isText ? "]]>" : text.startsWith("<!--", start) ? "-->" : ">";
        this.end = this.#find(closing, start) + closing.length;
        if (isText) listener.onText(text.slice(start + 9, this.end - 3));
        continue;
      }
      const isClosing = next === "/";
      const name = this.#readName(start + (isClosing ? 2 : 1));
      if (!isClosing) {
        this.#readAttributes();
        open.push(name);
        listener.onOpen(name, this);
      }
      const isEmpty = text.charCodeAt(this.end - 2) === SLASH;
      if (isClosing) this.end = this.#find(">", this.end) + 1;
      if (!isClosing && !isEmpty) continue;
      if (open.pop() !== name) throw this.#damage();
      listener.onClose(name, this);
    }
    if (open.length > 0) throw this.#damage();
  }

  attribute(name: string): string | undefined {
    for (let at = 0; at < this.#placeCount; at += 4) {
      const start = this.#places[at] as number;
      if (this.#places[at + 1] === start + name.length && this.#text.startsWith(name, start))
        return this.#value(at);
    }
    return undefined;
  }

  get attributes(): Record<string, string> {
    const attributes: Record<string, string> = {};
    for (let at = 0; at < this.#placeCount; at += 4)
      attributes[this.#text.slice(this.#places[at], this.#places[at + 1])] = this.#value(at);
    return attributes;
  }

  #value(at: number): string {
    return decode(this.#text.slice(this.#places[at + 2], this.#places[at + 3]));
  }

  #readName(from: number): string {
    let start = from;
    let at = from;
    for (
      let sign = SPACE + 1;
      sign > SPACE && sign !== SLASH && sign !== CLOSING;
      sign = this.#text.charCodeAt(++at)
    )
      if (sign === COLON) start = at + 1;
    this.end = at;
    return this.#text.slice(start, at);
  }

  #readAttributes(): void {
    const text = this.#text;
    const places = this.#places;
    let count = 0;
    let at = this.end;
    for (let sign = text.charCodeAt(at); sign !== CLOSING; sign = text.charCodeAt(at)) {
      if (Number.isNaN(sign)) throw this.#damage();
      if (sign <= SPACE || sign === SLASH) {
        at++;
        continue;
      }
      const start = at;
      places[count] = start;
      while (sign > SPACE && sign !== EQUALS) {
        if (sign === COLON) places[count] = at + 1;
        sign = text.charCodeAt(++at);
      }
      places[count + 1] = at;
      while (sign <= SPACE || sign === EQUALS) sign = text.charCodeAt(++at);
      places[count + 2] = at + 1;
      for (let inside = text.charCodeAt(++at); inside !== sign; inside = text.charCodeAt(++at))
        if (Number.isNaN(inside)) throw this.#damage();
      places[count + 3] = at++;
      // Declarations such as "xmlns:r" are left out. Without its prefix, the "r" would look like an attribute of that
      // name.
      if (places[count] === start || !text.startsWith("xmlns:", start)) count += 4;
    }
    this.#placeCount = count;
    this.end = at + 1;
  }

  #find(text: string, from: number): number {
    const at = this.#text.indexOf(text, from);
    if (at < 0) throw this.#damage();
    return at;
  }

  #damage(): Error {
    return new Error(`Damaged XML at ${this.start}`);
  }
}

function decode(text: string): string {
  const lines = text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text;
  if (!lines.includes("&")) return lines;
  return lines.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (whole, hex, decimal, name) => {
    if (name) return SIGNS[name] ?? whole;
    return String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(decimal));
  });
}
