/**
 * Helpers for tool input: a type-narrowing membership test and a shared error for unsupported
 * actions.
 */
export function isOneOf<Value>(values: readonly Value[], value: unknown): value is Value {
  return values.includes(value as Value);
}

export function unsupportedAction(action: string): Error {
  return new Error(`不支持的操作 "${action}"`);
}
