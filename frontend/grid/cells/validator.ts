/*
 * Decides whether a cell's text satisfies a validation rule, and picks the message if it does not.
 * `validationError` settles blank texts, lists and patterns directly, and turns numbers and dates
 * into plain numbers for the `COMPARISONS` table. NaN marks a text that cannot be read, in the
 * cell as well as in the bounds.
 */
import type { ValidationOperator, Validator } from "../sheetRecord.ts";
import { type TextKey, t } from "../texts/locale.ts";

const PATTERNS = {
  phone: /^\+?(?:[ ()-]*\d){5,20}$/,
  email: /^[^\s@]+@[^\s@.]+(?:\.[^\s@.]+)+$/,
};

type Comparison = [message: TextKey, passes: (value: number, bound: number, upper: number) => boolean];

const COMPARISONS: Record<ValidationOperator, Comparison> = {
  be: ["validation.between", (value, lower, upper) => value >= lower && value <= upper],
  nbe: ["validation.notBetween", (value, lower, upper) => value < lower || value > upper],
  eq: ["validation.equal", (value, bound) => value === bound],
  neq: ["validation.notEqual", (value, bound) => value !== bound],
  lt: ["validation.lessThan", (value, bound) => value < bound],
  lte: ["validation.lessThanEqual", (value, bound) => value <= bound],
  gt: ["validation.greaterThan", (value, bound) => value > bound],
  gte: ["validation.greaterThanEqual", (value, bound) => value >= bound],
};

export function listValues({ value }: Validator): string[] {
  const items = typeof value === "string" ? value.split(",") : value;
  return items.map((item) => item.trim()).filter((item) => item !== "");
}

/** Reads year, month and day with "-", "/" or "." between them, as local time. A time of day may follow. */
export function parseDate(text: string): Date | undefined {
  // A time of day is matched but not captured, so "2026-03-05 14:30" compares as equal to
  // "2026-03-05".
  const parts = /^(\d{4})[-/.](\d\d?)[-/.](\d\d?)(?:[ T]\d\d?:\d\d.*)?$/.exec(text.trim());
  if (!parts) return undefined;
  const [year, month, day] = parts.slice(1).map(Number) as [number, number, number];
  const date = new Date(year, month - 1, day);
  // `Date` carries a day that is too large into the next month: 2026-02-30 becomes 2 March, so the
  // month differs and the text is refused.
  return date.getMonth() === month - 1 ? date : undefined;
}

/** A number or date as a number that can be compared; NaN for any other text. */
export function comparable(type: "number" | "date", text: string): number {
  if (type === "date") return parseDate(text)?.getTime() ?? Number.NaN;
  // `Number` turns a blank text into 0, so blanks are ruled out first.
  return text.trim() !== "" && Number.isFinite(Number(text)) ? Number(text) : Number.NaN;
}

/** The message that says why a text fails the rule; undefined if it passes. */
export function validationError(validator: Validator, cellText: string): string | undefined {
  const { type, required, operator } = validator;
  const text = cellText.trim();
  if (text === "") return required ? t("validation.required") : undefined;
  if (type === "list") return listValues(validator).includes(text) ? undefined : t("validation.notIn");
  if (type === "phone" || type === "email") {
    return PATTERNS[type].test(text) ? undefined : t("validation.notMatch");
  }
  const value = comparable(type, text);
  if (Number.isNaN(value)) return t("validation.notMatch");
  if (!operator) return undefined;
  const [message, passes] = COMPARISONS[operator];
  const bounds = [validator.value].flat();
  // A bound that is missing or unreadable becomes NaN. Against it `eq`, `lt`, `lte`, `gt` and
  // `gte` fail for every value, while `neq` passes.
  const [bound = Number.NaN, upper = Number.NaN] = bounds.map((each) => comparable(type, each));
  return passes(value, bound, upper) ? undefined : t(message, ...bounds);
}
