import { type EvidenceCandidate, extractCandidates } from "./candidates.ts";
import { sourceBody } from "./parseDocument.ts";

/** How the text of a workbook, and that of a CSV file, can be told: by its headings, or by its original's name. */
const TABLE = /^## 工作表：|^> Original: .*\.[ct]sv$/im;

/** What a cited file says. One price list may be the source of hundreds of pages, so it is looked through only once. */
export class SourceText {
  readonly #body: string;
  /** In the rows of a table a comma parts the cells; elsewhere it is inside a figure. */
  readonly #isTable: boolean;
  /** Where each run of digits begins. */
  #digits: Map<string, number[]> | undefined;

  constructor(text: string, fileName = "") {
    this.#body = sourceBody(text);
    this.#isTable = /\.[ct]sv$/i.test(fileName) || TABLE.test(text);
  }

  /** A figure must stand by itself: "3.5" is neither in "13.5" nor in "3.55", and "12" is not "12%". */
  holds({ kind, value }: EvidenceCandidate): boolean {
    if (kind === "quote") return this.#body.includes(value);
    const forms = kind === "number" && this.#isTable ? [value, ...storedForm(value)] : [value];
    return forms.some((form) => {
      const digits = /^\d+/.exec(form)?.[0] ?? "";
      const starts = this.#placesOfDigits().get(digits) ?? [];
      return starts.some((at) => this.#body.startsWith(form, at) && this.#standsAlone(kind, form, at));
    });
  }

  #standsAlone(kind: EvidenceCandidate["kind"], value: string, at: number): boolean {
    const before = this.#body.charAt(at - 1);
    const after = this.#body.slice(at + value.length, at + value.length + 3);
    if (before === "." || /^([A-Za-z\d%]|\.\d)/.test(after)) return false;
    if (!this.#isTable && (before === "," || /^,\d/.test(after))) return false;
    return !(kind === "date" && value.length === 7 && /^-\d\d/.test(after));
  }

  #placesOfDigits(): Map<string, number[]> {
    if (this.#digits) return this.#digits;
    this.#digits = new Map();
    for (const { 0: digits, index } of this.#body.matchAll(/\d+/g)) {
      const places = this.#digits.get(digits);
      if (places) places.push(index);
      else this.#digits.set(digits, [index]);
    }
    return this.#digits;
  }
}

/** A workbook holds 4.2 where Excel shows "4,20" or "4.20". */
function storedForm(value: string): string[] {
  return /^\d+[.,]\d\d$/.test(value) ? [String(Number(value.replace(",", ".")))] : [];
}

/** The candidates of a page that none of its sources holds. */
export function findSuspects(pageText: string, sources: readonly SourceText[]): EvidenceCandidate[] {
  if (sources.length === 0) return [];
  return extractCandidates(pageText).filter(
    (candidate) => !sources.some((source) => source.holds(candidate)),
  );
}
