import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { Folder, zipOf } from "../../../e2e/knowledge/knowledgeFiles.ts";
import { OfficePackage } from "../../../shared/workbook/OfficePackage.ts";
import { placeFile } from "./placeFile.ts";

const LIST = "[Content_Types].xml";
// The libraries of the agent's scripts list binary workbooks in each of theirs.
const listed = (type: string) =>
  `<Default Extension="bin" ContentType="application/vnd.ms-excel.sheet.binary.macroEnabled.main"/><Override ContentType="application/vnd.${type}.main+xml"/>`;
const SHEET = "openxmlformats-officedocument.spreadsheetml.sheet";
const WORD = "openxmlformats-officedocument.wordprocessingml";

test.each([
  ["new.xlsx", SHEET, SHEET],
  ["of a template.xlsx", "openxmlformats-officedocument.spreadsheetml.template", SHEET],
  ["of a template.DOCX", `${WORD}.template`, `${WORD}.document`],
  ["with room for macros.xlsm", SHEET, "ms-excel.sheet.macroEnabled"],
  ["without its macros.xlsx", "ms-excel.sheet.macroEnabled", SHEET],
  ["template.dotx", `${WORD}.template`, `${WORD}.template`],
])("%s calls itself what its name says", async (name, type, now) => {
  const path = Folder.temporary().at(name);
  await placeFile(path, await zipOf({ [LIST]: listed(type) }));
  expect(await (await OfficePackage.open(readFileSync(path))).text(LIST)).toBe(listed(now));
});

test.each([
  ["offer.pdf", "word/document.xml"],
  ["prices.CSV", "xl/workbook.xml"],
  ["macros.xlsx", "xl/vbaProject.bin"],
])("%s, which nobody could open, is not written", async (name, part) => {
  const folder = Folder.temporary();
  const bytes = await zipOf({ [LIST]: listed("ms-excel.sheet.macroEnabled"), [part]: "" });
  await expect(placeFile(folder.at(name), bytes)).rejects.toThrow("Nobody could open");
  expect(folder.files()).toEqual([]);
});
