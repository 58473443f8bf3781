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

export function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

export function trimmedText(value: unknown): string {
  return textOf(value).trim();
}

/** Nothing for a blank text. */
export function givenText(value: unknown): string | undefined {
  return trimmedText(value) || undefined;
}
