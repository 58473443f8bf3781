import { isRecord } from "../../../shared/isRecord.ts";
import type { ToolDefinition } from "../types.ts";

type Schema = Record<string, unknown>;

/** Every request of a conversation has the same tools. */
const written = new WeakMap<Schema, Schema>();

/**
 * A tool's parameters in words that every vendor takes. Relays that hand a request on in Google's form can't write a list
 * of types, and Google wants nothing beside "anyOf".
 */
export function portableParameters({ parameters }: ToolDefinition): Schema {
  let schema = written.get(parameters);
  if (!schema) {
    schema = hasTypeLists(parameters) ? (portable(parameters) as Schema) : parameters;
    written.set(parameters, schema);
  }
  return schema;
}

/** Only tools from outside have them; the program's own are made anew for each run, and to copy them all takes time. */
function hasTypeLists(value: object): boolean {
  if (!Array.isArray(value) && Array.isArray((value as Schema).type)) return true;
  for (const member of Object.values(value)) {
    if (typeof member === "object" && member !== null && hasTypeLists(member)) return true;
  }
  return false;
}

function portable(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(portable);
  if (!isRecord(value)) return value;
  const schema = Object.fromEntries(Object.entries(value).map(([name, member]) => [name, portable(member)]));
  const { type, ...others } = schema;
  if (!Array.isArray(type)) return schema;
  const types = type.filter((name) => name !== "null");
  const nullable = types.length < type.length && { nullable: true };
  if (types.length === 1) return { ...others, type: types[0], ...nullable };
  return { anyOf: types.map((name) => ({ ...membersFor(name, others), type: name, ...nullable })) };
}

/** What is said of a list's items or an object's members is about no other type. */
function membersFor(type: string, { items, properties, required, ...common }: Schema): Schema {
  if (type === "array") return { ...common, items };
  if (type === "object") return { ...common, properties, required };
  return common;
}
