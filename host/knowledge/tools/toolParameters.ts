export type ToolInput = Record<string, unknown>;

export function textParameter(description?: string, values?: readonly string[]): object {
  return { type: "string", ...(values && { enum: values }), ...(description && { description }) };
}

export function textListParameter(description?: string): object {
  return { type: "array", items: { type: "string" }, ...(description && { description }) };
}

export const MAX_RESULTS_PARAMETER = {
  type: "integer",
  minimum: 1,
  maximum: 50,
  description: "最多返回条数，默认 10",
};

export const OFFSET_PARAMETER = {
  type: "integer",
  minimum: 0,
  description: "长文没有一次给全时，用返回的 offset 继续读取",
};

/** Where in a long text to go on. */
export function offsetIn({ offset }: ToolInput): number {
  return Math.max(0, Math.trunc(Number(offset)) || 0);
}

/** Trimmed. Models send a blank text for what they mean to leave out. */
export function optionalText(input: ToolInput, name: string): string | undefined {
  const value = input[name];
  return (typeof value === "string" && value.trim()) || undefined;
}

/** The path under this name, if there is one. */
export function pathsIn(input: ToolInput, name: string): string[] {
  return [optionalText(input, name)].filter((path) => path !== undefined);
}

export function requiredText(input: ToolInput, name: string): string {
  const text = optionalText(input, name);
  if (text === undefined) throw new Error(`${name} 不能为空`);
  return text;
}

export function requiredChoice<Value extends string>(
  input: ToolInput,
  name: string,
  values: readonly Value[],
): Value {
  const choice = values.find((value) => value === optionalText(input, name));
  if (choice === undefined)
    throw new Error(`${name} 必须是 ${values.slice(0, -1).join("、")} 或 ${values.at(-1)}`);
  return choice;
}

export function optionalChoice<Value extends string>(
  input: ToolInput,
  name: string,
  values: readonly Value[],
): Value | undefined {
  return isLeftOut(input[name]) ? undefined : requiredChoice(input, name, values);
}

/** Without its blank members; nothing when it is no list. */
export function optionalTextList(input: ToolInput, name: string): string[] | undefined {
  const value = input[name];
  return Array.isArray(value) ? value.map((item) => String(item ?? "").trim()).filter(Boolean) : undefined;
}

/** From 1 to `maximum`. */
export function boundedInteger(input: ToolInput, name: string, fallback: number, maximum: number): number {
  if (isLeftOut(input[name])) return fallback;
  const number = Number(input[name]);
  if (!Number.isSafeInteger(number) || number < 1 || number > maximum) {
    throw new Error(`${name} 必须是 1 到 ${maximum} 之间的整数`);
  }
  return number;
}

function isLeftOut(value: unknown): boolean {
  return value === undefined || value === null || value === "";
}
