import { en, type GridTexts } from "./en.ts";

/** The keys of a nested table, joined with dots, whose value has the type `Leaf`. */
type Paths<Table, Leaf> = {
  [Key in keyof Table & string]: Table[Key] extends Leaf
    ? Key
    : Table[Key] extends string | string[]
      ? never
      : `${Key}.${Paths<Table[Key], Leaf>}`;
}[keyof Table & string];

export type TextKey = Paths<typeof en, string>;

let inUse: { lang: string; messages: GridTexts } = { lang: "en", messages: en };

/** Sets the language. Elements get their texts when they are built, so this must be called before a grid is made. */
export function locale(lang: string, messages: GridTexts): void {
  inUse = { lang, messages };
}

export function languageInUse(): string {
  return inUse.lang;
}

export function t(key: TextKey, ...values: string[]): string {
  let next = 0;
  return (lookUp(key) as string).replaceAll("{}", () => values[next++] ?? "");
}

export function textList(key: Paths<typeof en, string[]>): string[] {
  return lookUp(key) as string[];
}

function lookUp(key: string): unknown {
  const walk = (table: unknown) =>
    key.split(".").reduce((level, name) => (level as Record<string, unknown> | undefined)?.[name], table);
  return walk(inUse.messages) ?? walk(en);
}
