/**
 * Describes a tool's input for the model, in the part of JSON Schema that all vendors accept: one type for each value,
 * no alternatives.
 */
export type InputSchema = {
  readonly type?: "object" | "array" | "string" | "number" | "integer" | "boolean";
  readonly description?: string | undefined;
  readonly enum?: readonly (string | number)[];
  readonly default?: unknown;
  readonly properties?: Readonly<Record<string, InputSchema | undefined>>;
  readonly required?: readonly string[];
  /** Whether an object may have members that `properties` does not list. Without `properties`, it may have any. */
  readonly additionalProperties?: boolean | InputSchema;
  readonly items?: InputSchema;
  readonly minItems?: number;
  readonly maxItems?: number;
  readonly minLength?: number;
  readonly minimum?: number;
  readonly maximum?: number;
  readonly [READING]?: Reading;
};

/** How `toolInput` reads a value, beyond what the schema tells the model. */
interface Reading {
  /** Other names that models use for this parameter. They are accepted, too. */
  also?: readonly string[];
  /** The text is taken exactly as written, even if blank. Others are trimmed, and left out if nothing remains. */
  asWritten?: boolean;
  /**
   * Converts what the model has written, before its type is checked. Throws an error that says what is wrong with it.
   */
  read?(written: unknown): unknown;
  isRaw?: boolean;
  isExact?: boolean;
}

/**
 * Under this key, a schema holds the rules by which the model's input is read. It is a symbol because JSON leaves
 * symbols out: vendors must not get these rules.
 */
export const READING: unique symbol = Symbol("reading");

export function lenient<const Schema extends InputSchema>(
  schema: Schema,
  reading: Pick<Reading, "also" | "asWritten" | "read">,
): Schema {
  return { ...schema, [READING]: { ...schema[READING], ...reading } };
}

export interface Raw extends InputSchema {
  readonly [READING]: { readonly isRaw: true };
}

/**
 * For a value that the tool gets just as the model has written it, and checks by itself. If several types are allowed,
 * write them as `anyOf`: Google's models refuse every request in which `type` is a list.
 */
export function raw(schema: object): Raw {
  return { ...schema, [READING]: { isRaw: true } };
}

/** What `toolInput` makes of an input that fits the schema. */
export type ValueOf<Schema> = Schema extends Raw
  ? unknown
  : Schema extends { enum: readonly (infer Value)[] }
    ? Value
    : Schema extends { type: "string" }
      ? string
      : Schema extends { type: "number" | "integer" }
        ? number
        : Schema extends { type: "boolean" }
          ? boolean
          : Schema extends { type: "array"; items: infer Item }
            ? ValueOf<Item>[]
            : Schema extends {
                  type: "object";
                  properties: infer Properties;
                  required: readonly (infer Name)[];
                }
              ? Members<Properties, Name>
              : Schema extends { type: "object"; additionalProperties: infer Value extends InputSchema }
                ? Record<string, ValueOf<Value>>
                : Record<string, unknown>;

type Members<Properties, Required> = {
  -readonly [Name in keyof Properties as IsThere<Properties[Name], Name, Required>]: ValueOf<
    Exclude<Properties[Name], undefined>
  >;
} & {
  -readonly [Name in keyof Properties as Exclude<Name, IsThere<Properties[Name], Name, Required>>]?:
    | ValueOf<Exclude<Properties[Name], undefined>>
    | undefined;
};

type IsThere<Schema, Name, Required> = Name extends Required
  ? Name
  : Schema extends { default: unknown }
    ? Name
    : never;

/** The `parameters` of a tool, or an object among them. */
export function makeSchema<
  const Properties extends Readonly<Record<string, InputSchema | undefined>>,
  const Name extends keyof Properties & string = never,
>(properties: Properties, required: readonly Name[] = []) {
  return { type: "object", properties, required } as const;
}

/**
 * The `parameters` of a tool whose calls cannot be undone. A parameter that the schema does not know, perhaps a
 * misspelt one, fails the call.
 */
export function makeExactSchema<
  const Properties extends Readonly<Record<string, InputSchema | undefined>>,
  const Name extends keyof Properties & string = never,
>(properties: Properties, required: readonly Name[] = []) {
  return { ...makeSchema(properties, required), [READING]: { isExact: true } };
}

/** The `parameters` of a tool that reads its whole input by itself. */
export function makeRawSchema(
  properties: Readonly<Record<string, object | undefined>>,
  required: readonly string[] = [],
): { readonly type: "object" } {
  return { ...raw({ type: "object", properties, required }), type: "object" };
}

export const text = (description?: string) => ({ type: "string", description }) as const;
export const texts = (description?: string) =>
  ({ type: "array", items: { type: "string" }, description }) as const;
export const number = (description?: string) => ({ type: "number", description }) as const;
export const flag = (description?: string) => ({ type: "boolean", description }) as const;
