// Pages and models may send anything in place of what a route or a tool names.
import { asText } from "../../shared/looseValues.ts";

/** Nothing for 0 and for what does not read as a number. */
export function givenNumber(value: unknown): number | undefined {
  const number = Number(value);
  return Number.isFinite(number) && number !== 0 ? number : undefined;
}

/** Trimmed and without the blank ones; what is no list counts as an empty one. */
export function asTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.map((item) => asText(item).trim()).filter(Boolean) : [];
}

/** A whole number from 1 to `most`; `usual` when none is given. */
export function countWithin(value: unknown, usual: number, most: number): number {
  return Math.min(most, Math.max(1, Math.trunc(givenNumber(value) ?? usual)));
}
