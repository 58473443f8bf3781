import { firstHeading } from "../common/markdown.ts";
import { type EvidenceCandidate, extractCandidates } from "./candidates.ts";
import { datesIn, numbersIn, takeDates } from "./figures.ts";
import { sourceBody } from "./parseDocument.ts";

/** The extract of a workbook, and that of a file of comma-separated values, which names its original. */
const TABLE = /^## 工作表：|^> Original: .*\.[ct]sv$/im;

/** What a cited file says. One price list may be the source of hundreds of pages, so it is looked through only once. */
export class SourceText {
  readonly #body: string;
  /** In the rows of a table a comma parts the cells, unless the cell is quoted; elsewhere it is inside a figure. */
  readonly #isTable: boolean;
  /** A price list often says only in its name from when it holds. */
  readonly #datesOfName: readonly string[];
  #figures: Set<string> | undefined;

  constructor(text: string, fileName = "") {
    this.#datesOfName = datesIn(firstHeading(text) ?? "");
    this.#body = sourceBody(text);
    this.#isTable = /\.[ct]sv$/i.test(fileName) || TABLE.test(text);
  }

  /** A figure or date may be written in another way: "4,20" is 4.20. But "12" is not "12%". */
  holds({ kind, value }: EvidenceCandidate): boolean {
    if (kind === "quote") return this.#body.includes(value);
    this.#figures ??= figuresIn(this.#body, this.#isTable);
    const figures = this.#figures;
    if (kind === "date") {
      return datesIn(value).some((date) => figures.has(date) || this.#datesOfName.includes(date));
    }
    return [...numbersIn(value)].some((figure) => figures.has(figure));
  }
}

function figuresIn(text: string, isTable: boolean): Set<string> {
  const figures = new Set<string>();
  takeDates(text, (_written, dates) => {
    for (const date of dates) figures.add(date).add(date.slice(0, 4));
  });
  const parted = isTable ? text.replace(/"(\d[\d.,]*)"|,/g, (_match, cell) => cell ?? " ; ") : text;
  for (const number of numbersIn(parted)) figures.add(number);
  // "12 000" may also be two figures.
  for (const [grouped] of text.matchAll(/(?<![\d.,])\d{1,3}(?:[ '’]\d{3})+(?!\d)/g)) {
    figures.add(grouped.replace(/\D/g, ""));
  }
  return figures;
}

/** The candidates of a page that none of its sources holds. */
export function findSuspects(pageText: string, sources: readonly SourceText[]): EvidenceCandidate[] {
  if (sources.length === 0) return [];
  return extractCandidates(pageText).filter(
    (candidate) => !sources.some((source) => source.holds(candidate)),
  );
}
