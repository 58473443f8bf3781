/** What the model wrote, as a text; empty for what it left out. */
export function asText(value: unknown): string {
  return String(value ?? "");
}

/** Nothing unless the model wrote a text. */
export function ifText(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

export function isOneOf<Value>(values: readonly Value[], value: unknown): value is Value {
  return values.includes(value as Value);
}

export function unsupportedAction(action: string): Error {
  return new Error(`不支持的操作 "${action}"`);
}
