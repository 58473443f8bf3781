/** JSON schema of what a model fills in, as far as all vendors take it: one type for each value, no alternatives. */
export type InputSchema = {
  readonly type?: "object" | "array" | "string" | "number" | "integer" | "boolean";
  readonly description?: string | undefined;
  readonly enum?: readonly (string | number)[];
  readonly default?: unknown;
  readonly properties?: Readonly<Record<string, InputSchema | undefined>>;
  readonly required?: readonly string[];
  /** Whether an object may hold more than its properties. One without properties holds what it likes. */
  readonly additionalProperties?: boolean | InputSchema;
  readonly items?: InputSchema;
  readonly minItems?: number;
  readonly maxItems?: number;
  readonly minLength?: number;
  readonly minimum?: number;
  readonly maximum?: number;
  readonly [LENIENCE]?: Lenience;
};

/** What is understood beyond what the schema tells the model. */
export interface Lenience {
  /** Other names that models have learned for the parameter. */
  also?: readonly string[];
  /**
   * A text stays as it is, also a blank one; any other is trimmed, and left out when nothing remains. Of an object, the
   * tool reads the members itself.
   */
  asWritten?: boolean;
  /** Turns what may be written into the value, before its type is looked at. Throws what is wrong with it. */
  read?(written: unknown): unknown;
  /** Names that an object may hold and that nobody reads: they change nothing about the call. */
  spare?: readonly string[];
}

/** No vendor sees it: JSON leaves symbols out. */
export const LENIENCE: unique symbol = Symbol("lenience");

export function lenient<const Schema extends InputSchema>(schema: Schema, lenience: Lenience): Schema {
  return { ...schema, [LENIENCE]: lenience };
}

/** What `toolInput` makes of an input that fits the schema. */
export type ValueOf<Schema> = Schema extends { enum: readonly (infer Value)[] }
  ? Value
  : Schema extends { type: "string" }
    ? string
    : Schema extends { type: "number" | "integer" }
      ? number
      : Schema extends { type: "boolean" }
        ? boolean
        : Schema extends { type: "array"; items: infer Item }
          ? ValueOf<Item>[]
          : Schema extends { type: "object"; properties: infer Properties; required: readonly (infer Name)[] }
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

export const text = (description?: string) => ({ type: "string", description }) as const;
export const texts = (description?: string) =>
  ({ type: "array", items: { type: "string" }, description }) as const;
export const number = (description?: string) => ({ type: "number", description }) as const;
export const flag = (description?: string) => ({ type: "boolean", description }) as const;
