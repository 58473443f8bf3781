import { Ajv, type ValidateFunction } from "ajv";
import type { ToolCallPart } from "../models/types.ts";
import type { Tool } from "./Tool.ts";

const ajv = new Ajv({ strict: false, allErrors: true, coerceTypes: true, useDefaults: true, logger: false });

/** By schema, so that tools which are made anew for every session are compiled once. */
const checks = new WeakMap<object, ValidateFunction>();

/** The input that the tool gets. Throws what the model should mend. */
export function toolInput(tool: Tool, { arguments: input, invalidArguments }: ToolCallPart): unknown {
  if (invalidArguments !== undefined) return unusualInput(tool, invalidArguments);
  if (tool.checksInput) return input;
  // Models write null for what they leave out. The call itself stays in the session as it was written.
  const written = Object.entries(structuredClone(input)).filter(([, value]) => value !== null);
  const final = tool.prepareInput?.(Object.fromEntries(written)) ?? Object.fromEntries(written);
  const check = checkFor(tool.parameters);
  if (!check(final))
    throw new Error(`Wrong arguments: ${ajv.errorsText(check.errors, { dataVar: "input" })}`);
  return final;
}

function unusualInput(tool: Tool, text: string): unknown {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    throw new Error(`The arguments are not valid JSON: ${(error as Error).message}`);
  }
  if (!tool.checksInput) throw new Error("The arguments must be a JSON object");
  return value;
}

function checkFor(schema: object): ValidateFunction {
  let check = checks.get(schema);
  if (!check) {
    check = ajv.compile(schema);
    // Ajv would keep every schema for ever.
    ajv.removeSchema(schema);
    checks.set(schema, check);
  }
  return check;
}
