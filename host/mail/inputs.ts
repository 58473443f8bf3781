// Reads the input of routes and tools. Pages and models may send any type of value.
import { asText } from "../../shared/looseValues.ts";

/** Undefined for 0, and for whatever is not a number. */
export function givenNumber(value: unknown): number | undefined {
  const number = Number(value);
  return Number.isFinite(number) && number !== 0 ? number : undefined;
}

/** The texts of a list, trimmed and without blank ones. Anything but a list counts as an empty one. */
export function asTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.map((item) => asText(item).trim()).filter(Boolean) : [];
}

/** A whole number from 1 to `most`; `usual` when none is given. */
export function countWithin(value: unknown, usual: number, most: number): number {
  return Math.min(most, Math.max(1, Math.trunc(givenNumber(value) ?? usual)));
}
