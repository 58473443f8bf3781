import { TimeSlices } from "../common/TimeSlices.ts";
import { attributeOf, decodeXmlEntities, localName, readXml, withoutParts } from "./markup.ts";
import { OfficeArchive } from "./OfficeArchive.ts";
import { isoDateOf, readDateStyles } from "./workbookDates.ts";

/** A few bytes can put a value into the last of 16,384 columns, or one long text into every cell. */
const MOST_CHARACTERS = 20_000_000;

/** How to read Chinese characters aloud: Japanese Excel keeps that with each text, and nobody sees it. */
const READINGS = ["<(\\w+:)?rPh\\b", "</(\\w+:)?rPh>"];

interface Workbook {
  sharedStrings: string[];
  dateStyles: boolean[];
  countsFrom1904: boolean;
}

interface Cell {
  attributes: string;
  value: string;
}

/** A section for each sheet, a line of comma-separated values for each row. */
export async function extractWorkbook(bytes: Uint8Array): Promise<string> {
  const archive = await OfficeArchive.open(bytes);
  const description = await archive.text("xl/workbook.xml");
  const workbook: Workbook = {
    sharedStrings: await readSharedStrings(await archive.text("xl/sharedStrings.xml")),
    dateStyles: readDateStyles(await archive.text("xl/styles.xml")),
    countsFrom1904: /\sdate1904="(1|true)"/.test(description),
  };
  const slices = new TimeSlices();
  const sections: string[] = [];
  let characters = 0;
  for (const { name, entry } of await sheetsOf(archive, description)) {
    const lines: string[] = [];
    for (const cells of rowsOf(await archive.text(entry))) {
      const fields: string[] = [];
      for (const cell of cells) {
        const field = asField(cellText(cell, workbook));
        const column = columnOf(cell) ?? fields.length;
        fields[column] = field;
        characters += field.length;
        if (characters > MOST_CHARACTERS) throw new Error("表格内容过多，无法提取正文");
      }
      const filled = fields.slice(0, fields.findLastIndex((field) => field?.trim()) + 1);
      if (filled.length > 0) lines.push(filled.join(","));
      characters += filled.length;
      if (slices.isOver) await slices.next();
    }
    if (lines.length > 0) sections.push(`## 工作表：${name}\n\n${lines.join("\n")}`);
  }
  return sections.join("\n\n");
}

/** The attributes of every element of this name. */
function elementsNamed(xml: string, name: string): string[] {
  const found: string[] = [];
  for (const event of readXml(xml)) {
    if (event.kind === "open" && localName(event.name) === name) found.push(event.attributes);
  }
  return found;
}

async function sheetsOf(
  archive: OfficeArchive,
  description: string,
): Promise<{ name: string; entry: string }[]> {
  const relationships = elementsNamed(await archive.text("xl/_rels/workbook.xml.rels"), "Relationship");
  const targets = new Map(
    relationships.map((each) => [attributeOf(each, "Id"), attributeOf(each, "Target")]),
  );
  const declared = elementsNamed(description, "sheet").map((sheet) => ({
    name: attributeOf(sheet, "name") ?? "",
    entry: `xl/${(targets.get(attributeOf(sheet, "id")) ?? "").replace(/^\/?(xl\/)?/, "")}`,
  }));
  if (declared.length > 0) return declared;
  const entries = archive.namesLike(/^xl\/worksheets\/sheet\d+\.xml$/i);
  return entries.map((entry, index) => ({ name: `工作表 ${index + 1}`, entry }));
}

async function readSharedStrings(xml: string): Promise<string[]> {
  const slices = new TimeSlices();
  const strings: string[] = [];
  let text = "";
  let isInText = false;
  for (const event of readXml(withoutParts(xml, READINGS))) {
    if (event.kind === "text") {
      if (isInText) text += event.text;
    } else if (localName(event.name) === "t") isInText = event.kind === "open";
    else if (localName(event.name) === "si" && event.kind === "close") {
      strings.push(textOf(text));
      text = "";
      if (slices.isOver) await slices.next();
    }
  }
  return strings;
}

function* rowsOf(xml: string): Generator<Cell[]> {
  let cells: Cell[] = [];
  let isInValue = false;
  for (const event of readXml(xml)) {
    if (event.kind === "text") {
      const cell = cells.at(-1);
      if (isInValue && cell) cell.value += event.text;
      continue;
    }
    const name = localName(event.name);
    if (name === "v" || name === "t") isInValue = event.kind === "open";
    else if (name === "c" && event.kind === "open") cells.push({ attributes: event.attributes, value: "" });
    else if (name === "row" && event.kind === "close") {
      yield cells;
      cells = [];
    }
  }
}

function cellText(
  { attributes, value }: Cell,
  { sharedStrings, dateStyles, countsFrom1904 }: Workbook,
): string {
  if (value === "") return "";
  const type = attributeOf(attributes, "t") ?? "n";
  if (type === "s") return sharedStrings[Number(value)] ?? value;
  if (type !== "n") return textOf(value);
  const isDate = dateStyles[Number(attributeOf(attributes, "s") ?? 0)];
  return (isDate && isoDateOf(value, countsFrom1904)) || asShown(value);
}

/** Characters that XML has no room for are written as "_x000D_". */
function textOf(xml: string): string {
  return decodeXmlEntities(xml).replace(/_x([\da-f]{4})_/gi, (_, code) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
}

/** Files hold 0.58 as 0.57999999999999996. Excel shows fifteen digits. */
function asShown(number: string): string {
  return /\d/.test(number) && Number.isFinite(Number(number))
    ? String(Number(Number(number).toPrecision(15)))
    : decodeXmlEntities(number);
}

/** From 0. Empty cells are not written, so that only the reference tells under which heading a value stands. */
function columnOf({ attributes }: Cell): number | undefined {
  const letters = /^[A-Z]{1,3}(?=\d)/.exec(attributeOf(attributes, "r") ?? "")?.[0];
  return letters
    ? [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1
    : undefined;
}

function asField(value: string): string {
  return /[",\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value;
}
