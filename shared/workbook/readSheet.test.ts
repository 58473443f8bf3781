import { expect, test } from "vitest";
import { readSheet } from "./readSheet.ts";

test.each([
  ["comments", '<!-- > <row> --><row r="2"><!-- <c/> --><c r="B2"><v>4<!-- . -->1</v></c></row>', "41"],
  ["other quotes and blanks", "<row\r\n r = '2' ><c  r='B2' a='\"/>'\t><v >41</v\n></c ></row>", "41"],
  ["prefixes and namespaces", '<x:row r="2" xmlns:r="a"><x:c r="B2"><x:v>41</x:v></x:c></x:row>', "41"],
  [
    "signs in every spelling",
    '<row r="2"><c r="B2"><f><![CDATA[A1<"&"]]></f><v>&lt;&#x20AC;&#13;\r\n</v></c></row>',
    "<€\r\n",
  ],
])("a sheet with %s", (_, rows, value) => {
  const text = `\uFEFF<?xml version="1.0"?><!DOCTYPE worksheet><worksheet><sheetData>${rows}</sheetData></worksheet>\n`;
  const [row] = readSheet(text).rows;
  expect(row).toMatchObject({ row: 1, cells: [{ column: 1, value }] });
  expect(text.slice(row?.start, row?.end)).toBe(rows.replace(/^<!--.*?-->/, ""));
  // A file that is cut off must not pass for a shorter list.
  for (const length of [text.indexOf("</"), text.lastIndexOf("</")])
    expect(() => readSheet(text.slice(0, length))).toThrow();
});
