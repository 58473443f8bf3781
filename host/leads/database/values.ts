// Converts values from tools and web services into what the database columns hold, and back.
import { numberIn, recordOf, textsIn } from "../../../shared/looseValues.ts";

export type Clock = () => number;

export function clean(value: unknown): string {
  return String(value ?? "").trim();
}

export function nullableText(value: unknown): string | null {
  return clean(value) || null;
}

/** The text in the first of these fields that has one, or "". */
export function firstText(record: Record<string, unknown>, fields: readonly string[]): string {
  return fields.map((field) => clean(record[field])).find(Boolean) ?? "";
}

/** The values as trimmed texts in the same order, without blank or repeated ones. */
export function distinctTexts(values: readonly unknown[] = []): string[] {
  return [...new Set(values.map(clean))].filter(Boolean);
}

export function nullableNumber(value: unknown): number | null {
  return numberIn(value) ?? null;
}

/** A whole number from `least` to `most`; `fallback` is used if `value` is not a number. */
export function clampedInteger(value: unknown, least: number, most: number, fallback: number): number {
  return Math.min(most, Math.max(least, Math.trunc(numberIn(value) ?? fallback)));
}

export function safeJson(value: unknown): string {
  return JSON.stringify(value) ?? "null";
}

export function nullableJson(value: unknown): string | null {
  return value === undefined || value === null ? null : safeJson(value);
}

export function parseJson(text: string | null): unknown {
  try {
    return JSON.parse(text ?? "null");
  } catch {
    return null;
  }
}

export function parseJsonRecord(text: string | null): Record<string, unknown> {
  const value = parseJson(text);
  return recordOf(value);
}

export function parseJsonStrings(text: string | null): string[] {
  const value = parseJson(text);
  return textsIn(value);
}

/** Splits the result of SQL's `group_concat`. */
export function splitConcatenated(text: string | null): string[] {
  return text?.split(",").filter(Boolean) ?? [];
}

/** Cuts an error message to the length that the database stores. */
export function storedMessage(message: string): string {
  return message.slice(0, 2000);
}
