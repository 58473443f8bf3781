// Reads what stored files, outside services and models have written: a value of another kind than the expected one
// counts as empty.
import { isRecord } from "./isRecord.ts";

export function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** Leaves out whatever else stands in the list. */
export function recordsIn(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Leaves out whatever else stands in the list. */
export function textsIn(value: unknown): string[] {
  return listOf(value).filter((item) => typeof item === "string");
}

export function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** The text as it is, also an empty one; nothing for another kind. */
export function ifText(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** For what some write as a number, like an id. */
export function textOrNumber(value: unknown): string {
  return typeof value === "number" ? String(value) : textOf(value);
}

/** Whatever was written, in letters; only nothing is empty. */
export function asText(value: unknown): string {
  return String(value ?? "");
}

export function trimmedText(value: unknown): string {
  return textOf(value).trim();
}

/** Nothing for a blank text. */
export function givenText(value: unknown): string | undefined {
  return trimmedText(value) || undefined;
}

/** A number or a numeric text. `Number` alone would take null and "" for 0. */
export function numberIn(value: unknown): number | undefined {
  const number = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}

/** What a JSON text says; undefined for a text that is none. */
export function jsonIn(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function positiveNumber(value: unknown): number | undefined {
  const number = numberIn(value);
  return number !== undefined && number > 0 ? number : undefined;
}
