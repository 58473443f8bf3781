import { type EvidenceCandidate, extractCandidates } from "./candidates.ts";
import { sourceBody } from "./parseDocument.ts";

/** Recognises the text of a table: a workbook's by the headings of its sheets, a CSV file's by its original's name. */
const TABLE = /^## 工作表：|^> Original: .*\.[ct]sv$/im;

/**
 * The text of a cited file. Hundreds of pages may cite the same price list, so the places of its figures are collected
 * once.
 */
export class SourceText {
  readonly #body: string;
  /** In a table, a comma separates cells. In any other text it may be part of a figure. */
  readonly #isTable: boolean;
  /** For each run of digits, the places in the text where it begins. */
  #digits: Map<string, number[]> | undefined;

  constructor(text: string, fileName = "") {
    this.#body = sourceBody(text);
    this.#isTable = /\.[ct]sv$/i.test(fileName) || TABLE.test(text);
  }

  /**
   * Whether the source contains the value. A figure must stand alone: "3.5" is not found in "13.5" or "3.55", nor "12"
   * in "12%".
   */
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

/** A workbook stores the number 4.2 where Excel shows "4,20" or "4.20". Returns the stored form of such a figure. */
function storedForm(value: string): string[] {
  return /^\d+[.,]\d\d$/.test(value) ? [String(Number(value.replace(",", ".")))] : [];
}

/** Returns the figures, dates and quotations of a page that none of its sources contains. */
export function findSuspects(pageText: string, sources: readonly SourceText[]): EvidenceCandidate[] {
  if (sources.length === 0) return [];
  return extractCandidates(pageText).filter(
    (candidate) => !sources.some((source) => source.holds(candidate)),
  );
}
