import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { format } from "./language.ts";
import { enUS, zhCN } from "./tables.ts";

/** Every text with the path of its keys; the items of a list count as texts of their own. */
function texts(table: object, path = ""): [string, string][] {
  return Object.entries(table).flatMap(([key, value]): [string, string][] =>
    typeof value === "string" ? [[path + key, value]] : texts(value, `${path}${key}.`),
  );
}

function placeholders(table: object): Record<string, string[]> {
  return Object.fromEntries(
    texts(table).map(([path, text]) => [path, [...new Set(text.match(/\{\w+\}/g))].sort()]),
  );
}

const pairs: [string, object, object][] = [["the tables", zhCN, enUS]];
for (const file of readdirSync(join(import.meta.dirname, "texts"))) {
  const exported: Record<string, Record<string, object>> = await import(
    join(import.meta.dirname, "texts", file)
  );
  for (const [name, { "zh-CN": chinese, "en-US": english }] of Object.entries(exported)) {
    if (chinese && english) pairs.push([name, chinese, english]);
  }
}

test.each(pairs)(
  "%s: both languages have the same texts, list lengths and placeholders, in the same order",
  (_, zhCN, enUS) => {
    expect(texts(enUS).map(([path]) => path)).toEqual(texts(zhCN).map(([path]) => path));
    expect(placeholders(enUS)).toEqual(placeholders(zhCN));
  },
);

test.each([
  ["{count} 条消息", { count: 0 }, "0 条消息"],
  ["{a}{a}", { a: "x" }, "xx"],
  ["[{name}]", { name: "" }, "[]"],
  ["{name} {missing}", { name: null }, "{name} {missing}"],
  ["{n} {n:file|files}", { n: 1 }, "1 file"],
  ["{n} {n:file|files}", { n: 0 }, "0 files"],
  ["{名称} {a-b} { name } {}", { name: "x" }, "{名称} {a-b} { name } {}"],
  ["{name}", { name: "$& {name}" }, "$& {name}"],
  ["{constructor}", {}, "{constructor}"],
  [undefined as unknown as string, {}, ""],
])("format(%j, %j) gives %j", (template, values, text) => {
  expect(format(template, values)).toBe(text);
});
