import { isDeepStrictEqual } from "node:util";
import { isRecord } from "../../shared/isRecord.ts";
import { jsonIn } from "../../shared/looseValues.ts";
import type { ToolCallPart } from "../models/types.ts";
import { type InputSchema, LENIENCE, type ValueOf } from "./inputSchema.ts";
import type { Tool } from "./Tool.ts";

/** Some models put the input into such a member. */
const WRAPPERS = ["arguments", "args", "input", "parameters", "params"];

/** What other tools call the same thing, as `plain` writes it. */
const SYNONYMS = [
  ["query", "q", "search", "keyword", "pattern"],
  ["limit", "maxresult", "numresult", "count"],
  ["text", "content", "body", "message"],
  ["name", "title"],
];

const TRUTHS: Record<string, boolean> = { true: true, yes: true, 1: true, false: false, no: false, 0: false };

/**
 * The input that the tool gets, and that everybody judges: what is plainly meant is taken, the rest refused with what
 * there is. The call itself stays in the session as it was written.
 */
export function toolInput<Schema = Record<string, unknown>>(
  { parameters }: Pick<Tool<Schema>, "parameters">,
  { arguments: written, invalidArguments }: Pick<ToolCallPart, "arguments" | "invalidArguments">,
): ValueOf<Schema> {
  const schema = parameters as InputSchema;
  const reader = new InputReader();
  const readable = invalidArguments === undefined ? structuredClone(written) : membersIn(invalidArguments);
  const given = unwrapped(schema, readable);
  const input = reader.members(schema, (schema[LENIENCE]?.read?.(given) as typeof given) ?? given, "");
  if (invalidArguments !== undefined) throw new WrongArguments(faultOf(invalidArguments), input);
  if (reader.faults.length > 0)
    throw new WrongArguments(`Wrong arguments: ${reader.faults.join("; ")}`, input);
  return input as ValueOf<Schema>;
}

export class WrongArguments extends Error {
  /** What could be read of them, the rest as it was written. */
  readonly input: Record<string, unknown>;

  constructor(message: string, input: Record<string, unknown>) {
    super(message);
    this.input = input;
  }
}

/** Each as far as it goes: also a call that was cut off, or holds a stray quotation mark, tells what it was for. */
function membersIn(invalidArguments: string): Record<string, unknown> {
  const members = invalidArguments.matchAll(
    /"(\w+)"\s*:\s*("(?:[^"\\]|\\.)*"?|\[[^[\]]*\]|\{[^{}]*\}|[\w.-]+)/gs,
  );
  return Object.fromEntries(
    [...members].map(([, name, value = ""]) => [name, jsonIn(value) ?? jsonIn(`${value}"`)]),
  );
}

function faultOf(invalidArguments: string): string {
  try {
    JSON.parse(invalidArguments);
    return "The arguments must be a JSON object";
  } catch (error) {
    return `The arguments are not valid JSON: ${(error as Error).message}`;
  }
}

function unwrapped({ properties }: InputSchema, written: Record<string, unknown>): Record<string, unknown> {
  const [only = "", ...rest] = Object.keys(written);
  if (!properties || rest.length > 0 || !WRAPPERS.includes(only) || Object.hasOwn(properties, only))
    return written;
  const inner = parsed(written[only]);
  return isRecord(inner) ? inner : written;
}

class InputReader {
  /** All of them: the model mends them in one go. */
  readonly faults: string[] = [];

  members(schema: InputSchema, written: Record<string, unknown>, place: string): Record<string, unknown> {
    const { properties, required = [], additionalProperties: others = !properties } = schema;
    const input = new Map<string, unknown>();
    const faulty = new Map<string, unknown>();
    const unknown: string[] = [];
    for (const [given, value] of Object.entries(written)) {
      const known = nameFor(properties, given);
      const kind = known === undefined ? others : properties?.[known];
      const name = known ?? given;
      if (!kind) {
        if (!isBlank(value) && !schema[LENIENCE]?.spare?.includes(given)) unknown.push(`"${place}${given}"`);
        continue;
      }
      const faults = this.faults.length;
      const read = kind === true ? value : this.value(kind, value, place + name);
      if (this.faults.length > faults)
        faulty.set(name, kind !== true && kind.type === "array" ? [value].flat() : value);
      if (read === undefined) continue;
      if (input.has(name) && !isDeepStrictEqual(input.get(name), read))
        this.faults.push(`"${place}${name}" is given twice`);
      input.set(name, read);
    }
    if (unknown.length > 0) {
      const all = Object.keys(properties ?? {}).join(", ");
      this.faults.push(`there is no parameter ${unknown.join(", ")}${all && `; there are: ${all}`}`);
    }
    for (const [name, kind] of Object.entries(properties ?? {})) {
      if (input.has(name) || faulty.has(name)) continue;
      if (kind?.default !== undefined) input.set(name, kind.default);
      else if (required.includes(name))
        this.faults.push(`"${place}${name}" is missing${kind?.enum ? ` (${kind.enum.join(", ")})` : ""}`);
    }
    return Object.fromEntries([...faulty, ...input]);
  }

  /** Nothing for what was left out, and for what is wrong. */
  value(schema: InputSchema, written: unknown, place: string): unknown {
    const { read, asWritten } = schema[LENIENCE] ?? {};
    const isGiven =
      asWritten && typeof written === "string"
        ? written.length >= (schema.minLength ?? 0)
        : !isBlank(written);
    if (!isGiven) return undefined;
    const known = this.faults.length;
    try {
      const isNested = schema.type === "array" || schema.type === "object";
      const given = isNested ? parsed(written) : written;
      const value = this.#typed(schema, read ? read(given) : given, place);
      if (value === undefined && this.faults.length === known) throw new Error(`must be ${wanted(schema)}`);
      return value;
    } catch (error) {
      this.faults.push(`"${place}" ${(error as Error).message}`);
      return undefined;
    }
  }

  #typed(schema: InputSchema, written: unknown, place: string): unknown {
    if (schema.type === "array") {
      const items = [written]
        .flat()
        .flatMap((item, position) =>
          schema.items ? (this.value(schema.items, item, `${place}[${position}]`) ?? []) : [item],
        );
      const { minItems = 0, maxItems = Infinity } = schema;
      return items.length >= minItems && items.length <= maxItems ? items : undefined;
    }
    const value = Array.isArray(written) && written.length === 1 ? written[0] : written;
    if (schema.type === "object") {
      // Of a file that may be described, say, a model gives the path alone.
      const [only = "", ...others] = schema.required ?? [];
      const object = only && others.length === 0 && typeof value === "string" ? { [only]: value } : value;
      if (!isRecord(object)) return undefined;
      return schema[LENIENCE]?.asWritten ? object : this.members(schema, object, `${place}.`);
    }
    const simple = scalar(schema, value);
    return schema.enum && simple !== undefined
      ? schema.enum.find((choice) => plain(choice) === plain(simple))
      : simple;
  }
}

function scalar(schema: InputSchema, value: unknown): unknown {
  if (!schema.type) return value;
  if (typeof value === "object") return undefined;
  const written = String(value).trim();
  switch (schema.type) {
    case "string":
      return schema[LENIENCE]?.asWritten ? String(value) : written;
    case "boolean":
      return TRUTHS[written.toLowerCase()];
    case "number":
    case "integer": {
      const number = Number(written);
      const { minimum = -Infinity, maximum = Infinity } = schema;
      const isFitting = schema.type === "integer" ? Number.isInteger(number) : Number.isFinite(number);
      return isFitting && number >= minimum && number <= maximum ? number : undefined;
    }
    default:
      return undefined;
  }
}

function wanted(schema: InputSchema): string {
  const { type, enum: choices, minItems, maxItems, minimum } = schema;
  if (choices) return `one of: ${choices.join(", ")}`;
  switch (type) {
    case "string":
      return "a text";
    case "boolean":
      return "true or false";
    case "array":
      return `a list${range(minItems, maxItems)}`;
    case "object":
      return `an object${schema.required?.length ? ` with ${schema.required.join(", ")}` : ""}`;
    default:
      return `a ${type === "integer" ? "whole " : ""}number${range(minimum, schema.maximum)}`;
  }
}

function range(least: number | undefined, most: number | undefined): string {
  if (least === undefined) return most === undefined ? "" : ` (at most ${most})`;
  return most === undefined ? ` (at least ${least})` : ` (${least} to ${most})`;
}

/** The parameter that a name means, however it is spelt. */
function nameFor(properties: InputSchema["properties"] = {}, given: string): string | undefined {
  if (Object.hasOwn(properties, given)) return given;
  const theOneOf = (words: readonly string[]) => {
    const meant = Object.entries(properties).filter(([name, schema]) =>
      [name, ...(schema?.[LENIENCE]?.also ?? [])].some((known) => words.includes(plain(known))),
    );
    return meant.length === 1 ? meant[0]?.[0] : undefined;
  };
  const word = plain(given);
  return theOneOf([word]) ?? theOneOf(SYNONYMS.find((words) => words.includes(word)) ?? []);
}

/** "companyIds", "company_id" and "Company-ID" are one. */
function plain(name: unknown): string {
  return String(name)
    .toLowerCase()
    .replace(/[\s_-]/g, "")
    .replace(/s$/, "");
}

/** What a JSON text of an object or a list says. */
function parsed(value: unknown): unknown {
  return typeof value === "string" && /^\s*[[{]/.test(value) ? (jsonIn(value) ?? value) : value;
}

function isBlank(value: unknown): boolean {
  return value === null || value === undefined || (typeof value === "string" && value.trim() === "");
}
