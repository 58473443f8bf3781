import iconv from "iconv-lite";
import { raised } from "../../../shared/raised.ts";

/** A control word with its number, a byte in hex, a control symbol, a brace, or a run of text. */
const TOKEN = /\\([a-z]+)(-?\d+)? ?|\\'([\da-f]{2})|\\([\s\S])|([{}])|([^\\{}\r\n]+)/gi;

/** Groups that hold no text of the document. */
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

/** The code page of a font's character set. An English Word writes Chinese this way under a western code page. */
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

/** What a group inherits from the one around it. */
interface GroupState {
  isSkipped: boolean;
  isDeleted: boolean;
  isRaised: boolean;
  font: number;
  /** How many characters follow "\uN" for readers that don't know it. */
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
  /** Not yet decoded, one character for each: in GBK two of them make a character. */
  #bytes = "";
  #fallbackLeft = 0;

  read(source: string): string {
    const tokens = new RegExp(TOKEN);
    for (let token = tokens.exec(source); token; token = tokens.exec(source)) {
      const [, word, number, hex, symbol, brace, run] = token;
      if (word === "bin") tokens.lastIndex += Math.max(0, Number(number ?? 0));
      else if (hex) this.#addBytes(String.fromCharCode(Number.parseInt(hex, 16)));
      else if (run) this.#addBytes(run);
      // The second byte of a character may be a backslash or a brace.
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
      // It mostly follows a paragraph's or a cell's end, which has parted the texts already.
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
