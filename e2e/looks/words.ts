import { globSync } from "node:fs";
import { join } from "node:path";

const folder = join(import.meta.dirname, "../../frontend/shell/i18n/texts");

/** Every text of the screens: the Chinese ones by the English one that stands in their place. */
const chinese = new Map<string, Set<string>>();

type Texts = string | { [key: string]: Texts };

function pair(english: Texts, translated: Texts): void {
  if (typeof english === "string" || typeof translated === "string") {
    const known = chinese.get(String(english)) ?? new Set();
    chinese.set(String(english), known.add(String(translated)));
  } else {
    for (const [key, text] of Object.entries(english)) pair(text, translated[key] ?? "");
  }
}

for (const file of globSync(join(folder, "*.ts"))) {
  const tables: Record<string, Record<string, Texts>> = await import(file);
  for (const [name, table] of Object.entries(tables)) {
    const { "en-US": english, "zh-CN": translated } = table;
    if (english && translated) pair(english, translated);
    else if (name.endsWith("EnUS")) pair(table, tables[name.replace(/EnUS$/, "ZhCN")] ?? {});
  }
}

/** Matches a text of the screens in both languages; one that is in no table, such as a file's name, as it is. */
export function inBothLanguages(english: string): RegExp {
  const texts = [english, ...(chinese.get(english) ?? [])];
  return new RegExp(`^(${texts.map((text) => text.replace(/[^\p{L}\d ]/gu, "\\$&")).join("|")})( \\d+)?$`);
}
