import { read, utils, write } from "@e965/xlsx";
import iconv from "iconv-lite";
import { expect, test } from "vitest";
import { zipOf } from "../../../e2e/knowledge/knowledgeFiles.ts";
import { changesOf, ORDINARY_TABLE, ORDINARY_TEXTS } from "../../../e2e/support/ordinaryTexts.ts";
import { escapeXml } from "../../../shared/workbook/xml.ts";
import { extractText } from "./extractText.ts";

/** A line with this sign stands after each text, so that it can be told from the next. */
const PARAGRAPHS = ORDINARY_TEXTS.flatMap((text) => [text, "§"]);

const TABLE = `	Size	Old	New
00471	30*40*50		4.20
Lamp | white	3/4"	100
Weg 1
53111 Bonn	10-12	1,250.00	12,50`;

type Write = (text: string) => string;

/** All texts as paragraphs, and below them the table. */
const written = (paragraph: Write, row: Write, cell: Write) =>
  PARAGRAPHS.map(paragraph).join("") + ORDINARY_TABLE.map((cells) => row(cells.map(cell).join(""))).join("");

const ofWord: Write = (text) =>
  `<w:p><w:r><w:t>${escapeXml(text).replaceAll("\n", "<w:br/>").replaceAll("\t", "<w:tab/>")}</w:t></w:r></w:p>`;
const ofSlide: Write = (text) =>
  `<a:p><a:r><a:t>${escapeXml(text).replaceAll("\n", "</a:t></a:r><a:br/><a:r><a:t>")}</a:t></a:r></a:p>`;
const ofPage: Write = (text) => escapeXml(text).replaceAll("\n", "<br>");
const ofRtf: Write = (text) =>
  text
    .replace(/[\\{}]/g, "\\$&")
    .replaceAll("\n", "\\line ")
    .replaceAll("\t", "\\tab ")
    .replace(/[^\0-\x7F]/g, (sign) => `\\u${sign.charCodeAt(0)}?`);

/** Lines of texts by their places. All signs of its font are half as wide as they are high. */
function pdfOf(lines: readonly (readonly string[])[]): string {
  const signs = [...new Set(lines.flat().join(""))];
  const codesOf = (text: string) =>
    [...text].map((sign) => (signs.indexOf(sign) + 1).toString(16).padStart(4, "0")).join("");
  const shown = lines.flatMap((texts, line) =>
    texts.flatMap((text, column) =>
      text
        .split("\n")
        .map(
          (part, row) =>
            `1 0 0 1 ${20 + 120 * column} ${9000 - 30 * line - 12 * row} Tm <${codesOf(part)}> Tj`,
        ),
    ),
  );
  const meant = signs.map((sign) => `<${codesOf(sign)}> <${iconv.encode(sign, "utf16be").toString("hex")}>`);
  const objects = [
    "<</Type/Catalog /Pages 2 0 R>>",
    "<</Type/Pages /Kids [3 0 R] /Count 1>>",
    "<</Type/Page /Parent 2 0 R /MediaBox [0 0 600 9100] /Contents 4 0 R /Resources <</Font <</F 6 0 R>>>>>>",
    ...[
      `BT /F 10 Tf ${shown.join("\n")} ET`,
      `begincmap 1 begincodespacerange <0000> <ffff> endcodespacerange 1 beginbfchar ${meant.join(" ")} endbfchar endcmap`,
    ].map((stream) => `<</Length ${stream.length}>> stream\n${stream}\nendstream`),
    "<</Type/Font /Subtype/Type0 /BaseFont/A /Encoding/Identity-H /ToUnicode 5 0 R /DescendantFonts [7 0 R]>>",
    "<</Type/Font /Subtype/CIDFontType2 /BaseFont/A /DW 500 /CIDSystemInfo <</Registry(Adobe) /Ordering(Identity) /Supplement 0>>>>",
  ];
  const numbered = objects.map((object, place) => `${place + 1} 0 obj ${object} endobj`);
  return ["%PDF-1.7", ...numbered, "trailer <</Root 1 0 R>>"].join("\n");
}

test.each<[string, string | Buffer, Record<string, string>?, string?]>([
  [
    "docx",
    await zipOf({
      "word/document.xml": written(
        ofWord,
        (row) => `<w:tr>${row}</w:tr>`,
        (cell) => `<w:tc>${cell.split("\n").map(ofWord).join("")}</w:tc>`,
      ),
    }),
  ],
  [
    "pptx",
    await zipOf({
      "ppt/slides/slide1.xml": written(
        ofSlide,
        (row) => `<a:tr>${row}</a:tr>`,
        (cell) => `<a:tc>${ofSlide(cell)}</a:tc>`,
      ),
    }),
    { "one\n\nline between": "one\nline between" },
  ],
  ["txt", iconv.encode([...PARAGRAPHS, TABLE].join("\r\n"), "gb18030")],
  [
    "rtf",
    `{\\rtf1 ${written(
      (text) => `${ofRtf(text)}\\par `,
      (row) => `${row}\\row `,
      (cell) => `${ofRtf(cell)}\\cell `,
    )}}`,
  ],
  [
    "html",
    written(
      (text) => `${ofPage(text)}<br>`,
      (row) => `<tr>${row}</tr>`,
      (cell) => `<td>${ofPage(cell)}</td>`,
    ),
  ],
  [
    "pdf",
    pdfOf([...PARAGRAPHS.map((text) => [text]), ...ORDINARY_TABLE]),
    {
      "12\u00a0500,00": "12 500,00",
      "two  blanks": "two blanks",
      "a\ttab": "a tab",
      "    four blanks": "four blanks",
      "one\n\nline between": "one\nline between",
    },
    TABLE.replace("Bonn", "Bonn\n"),
  ],
])("a .%s is read as it was written", async (ending, content, changes = {}, table = TABLE) => {
  const text = await extractText(`a.${ending}`, Buffer.from(content));
  const cameOut = text.replace(/^## .*\n\n/, "").split("\n§\n");
  expect(changesOf(cameOut)).toEqual(changes);
  // Each tag of a page leaves a blank.
  expect(cameOut.at(-1)?.replace(/^ +| *(\t) */gm, "$1")).toBe(table);
});

test.each(["xlsx", "xls"] as const)("the cells of an .%s are read as they were written", async (bookType) => {
  const cells = [...ORDINARY_TEXTS.map((text) => [text]), ...ORDINARY_TABLE.map((row) => [...row])];
  const sheet = utils.aoa_to_sheet(cells);
  const bytes = write({ SheetNames: ["A"], Sheets: { A: sheet } }, { type: "buffer", bookType });
  const text = await extractText(`a.${bookType}`, bytes, { isForAgent: true });
  const { Sheet1 = {} } = read(text.slice(text.indexOf("\n1,") + 1), { type: "string", raw: true }).Sheets;
  const rows = utils.sheet_to_json<string[]>(Sheet1, { header: 1, defval: "" }).map((row) => row.slice(1));
  expect(changesOf(rows.map(([first]) => first))).toEqual({});
  expect(rows.slice(ORDINARY_TEXTS.length)).toEqual(ORDINARY_TABLE);
});
