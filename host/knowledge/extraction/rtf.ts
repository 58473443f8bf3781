import iconv from "iconv-lite";
import { raised } from "../../../shared/raised.ts";

/**
 * Matches the next piece of an RTF file: a control word with its number, a byte in hex, a control symbol, a brace, or a
 * run of text.
 */
const TOKEN = /\\([a-z]+)(-?\d+)? ?|\\'([\da-f]{2})|\\([\s\S])|([{}])|([^\\{}\r\n]+)/gi;

/** Control words of groups that contain no text of the document, such as the list of its fonts. */
const SKIPPED_GROUPS = new Set(["*", "fonttbl", "colortbl", "stylesheet", "pict", "info"]);

const CHARACTERS = new Map(
  Object.entries({
    par: "\n",
    line: "\n",
    row: "\n",
    sect: "\n",
    page: "\n",
    "\n": "\n",
    "\r": "\n",
    tab: "\t",
    cell: "\t",
    emdash: "—",
    endash: "–",
    bullet: "•",
    lquote: "‘",
    rquote: "’",
    ldblquote: "“",
    rdblquote: "”",
    "~": " ",
    _: "-",
  }),
);

/**
 * The code page for each character set that a font may name. An English Word writes Chinese text in the code page of
 * its font, although the document names a western one.
 */
const FONT_CODE_PAGES = new Map([
  [128, 932],
  [129, 949],
  [134, 936],
  [136, 950],
  [161, 1253],
  [162, 1254],
  [177, 1255],
  [178, 1256],
  [204, 1251],
  [222, 874],
  [238, 1250],
]);

/** The settings that a group takes over from the group around it. */
interface GroupState {
  isSkipped: boolean;
  isDeleted: boolean;
  isRaised: boolean;
  font: number;
  /** After each "\uN", this many characters have to be skipped. They are meant for readers that don't know "\u". */
  fallbackLength: number;
}

export function textOfRtf(bytes: Buffer): string {
  return new RtfReader().read(bytes.toString("latin1"));
}

class RtfReader {
  readonly #pieces: string[] = [];
  readonly #outerStates: GroupState[] = [];
  readonly #codePagesByFont = new Map<number, number | undefined>();
  #state: GroupState = { isSkipped: false, isDeleted: false, isRaised: false, font: 0, fallbackLength: 1 };
  #codePage = 1252;
  /**
   * The bytes that are not decoded yet, as one character each. They are collected, because in GBK two bytes make a
   * character.
   */
  #bytes = "";
  #fallbackLeft = 0;

  read(source: string): string {
    const tokens = new RegExp(TOKEN);
    for (let token = tokens.exec(source); token; token = tokens.exec(source)) {
      const [, word, number, hex, symbol, brace, run] = token;
      if (word === "bin") tokens.lastIndex += Math.max(0, Number(number ?? 0));
      else if (hex) this.#addBytes(String.fromCharCode(Number.parseInt(hex, 16)));
      else if (run) this.#addBytes(run);
      // The second byte of a Chinese character may be that of a backslash or a brace, which RTF writes as a control
      // symbol.
      else if (symbol && "\\{}".includes(symbol)) this.#addBytes(symbol);
      else {
        this.#decodeBytes();
        this.#fallbackLeft = 0;
        if (brace === "{") this.#outerStates.push({ ...this.#state });
        else if (brace === "}") this.#state = this.#outerStates.pop() ?? this.#state;
        else this.#control(word ?? symbol ?? "", Number(number ?? 1));
      }
    }
    this.#decodeBytes();
    return this.#pieces.join("").toWellFormed();
  }

  #control(word: string, number: number): void {
    const state = this.#state;
    if (SKIPPED_GROUPS.has(word)) state.isSkipped = true;
    else if (word === "deleted") state.isDeleted = number !== 0;
    else if (/^(super|nosupersub|plain)$/.test(word)) state.isRaised = word === "super";
    else if (word === "ansicpg") this.#codePage = number;
    else if (word === "f") state.font = number;
    else if (word === "fcharset") this.#codePagesByFont.set(state.font, FONT_CODE_PAGES.get(number));
    else if (word === "uc") state.fallbackLength = number;
    else if (word === "u") {
      this.#add(String.fromCharCode(number));
      this.#fallbackLeft = state.fallbackLength;
    } else if (word === "pard") {
      // "\pard" resets the format of a paragraph. It mostly follows the end of a paragraph or cell, and needs a line
      // break only if it does not.
      if (!/[\n\t]$/.test(this.#pieces.at(-1) ?? "\n")) this.#add("\n");
    } else this.#add(CHARACTERS.get(word) ?? "");
  }

  #addBytes(bytes: string): void {
    const fallback = Math.max(0, Math.min(this.#fallbackLeft, bytes.length));
    this.#fallbackLeft -= fallback;
    if (!this.#state.isSkipped) this.#bytes += bytes.slice(fallback);
  }

  #decodeBytes(): void {
    if (this.#bytes === "") return;
    const encoding = `cp${this.#codePagesByFont.get(this.#state.font) ?? this.#codePage}`;
    const known = encoding === "cp65001" ? "utf8" : iconv.encodingExists(encoding) ? encoding : "cp1252";
    this.#add(iconv.decode(Buffer.from(this.#bytes, "latin1"), known));
    this.#bytes = "";
  }

  #add(text: string): void {
    const { isSkipped, isDeleted, isRaised } = this.#state;
    if (text && !isSkipped && !isDeleted) this.#pieces.push(isRaised ? raised(text) : text);
  }
}
