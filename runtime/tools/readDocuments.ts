import { readFile } from "node:fs/promises";
import { crc32 } from "node:zlib";
import { extensionOf } from "../../shared/fileNames.ts";
import { hiddenCells } from "../../shared/workbook/hiddenCells.ts";
import { OfficePackage } from "../../shared/workbook/OfficePackage.ts";
import { cellsOf, readWorkbook, type Workbook, type Worksheet } from "../../shared/workbook/readWorkbook.ts";
import { answerAside } from "../aside/runAside.ts";
import { type DocumentState, IN_ROW, isBound, PICTURE, type Rows } from "./documentStates.ts";
import { decodeText } from "./textFiles.ts";

const MOST_CELLS = 50_000;

answerAside(async (files: readonly string[]) => {
  const states = files.map(async (file) => [file, await readDocument(file).catch(() => undefined)]);
  return Object.fromEntries(await Promise.all(states));
});

async function readDocument(file: string): Promise<DocumentState> {
  const bytes = await readFile(file);
  const extension = extensionOf(file);
  if (extension === "csv") return { shown: 0, held: 0, rows: rowsOfText(decodeText(bytes)) };
  const document = await OfficePackage.open(bytes);
  const isWorkbook = /^xls/.test(extension);
  if (isWorkbook && !(await isWorthReading(document))) return countPictures(document);
  const workbook = isWorkbook ? await readWorkbook(bytes) : undefined;
  const rows = await (workbook ? rowsOfWorkbook(workbook) : rowsOfWord(document));
  const hidden = workbook && hiddenCells(workbook);
  const letterhead = workbook
    ? undefined
    : (await linesOfWord(document, /^word\/(header|footer)\d*\.xml$/i)).flat();
  return {
    ...(await countPictures(document)),
    rows,
    created: await creationOf(document),
    letterhead,
    hidden,
  };
}

/** Reading a long list takes seconds, and its rows are not kept. */
async function isWorthReading(workbook: OfficePackage): Promise<boolean> {
  const texts = await workbook.texts();
  const cells = texts.reduce((sum, text) => sum + (text.match(/<(?:\w+:)?c[\s>]/g)?.length ?? 0), 0);
  return cells <= MOST_CELLS || texts.some((text) => /\s(hidden="(1|true)"|state="\w*hidden")/i.test(text));
}

async function creationOf(document: OfficePackage): Promise<string | undefined> {
  const part = "docProps/core.xml";
  return document.has(part) ? /:created\b[^>]*>([^<]+)/.exec(await document.text(part))?.[1] : undefined;
}

async function countPictures(document: OfficePackage): Promise<DocumentState> {
  const counted = { shown: 0, held: 0 };
  for (const name of document.names) {
    const [, folder, part] = /^(.*)_rels\/(.+)\.rels$/i.exec(name) ?? [];
    const owner = `${folder}${part}`;
    if (!part || !document.has(owner)) continue;
    const pictures = (await document.relationships(owner)).filter(({ type }) => type === "image");
    const text = pictures.length > 0 ? await document.text(owner) : "";
    counted.held += pictures.length;
    counted.shown += pictures.filter(({ id }) => text.includes(`"${id}"`)).length;
  }
  return counted;
}

async function rowsOfWorkbook(workbook: Workbook): Promise<Rows | undefined> {
  const rows: string[][] = [];
  let count = 0;
  for (const sheet of workbook.sheets) {
    const first = rows.length;
    for (const { row, column, value = "", formula } of cellsOf(workbook, sheet)) {
      if (++count > MOST_CELLS) return undefined;
      const cells = rows[first + row] ?? [];
      rows[first + row] = cells;
      cells[column] = formula ? `=${formula}${IN_ROW}${row}` : String(value);
    }
    for (const [row, picture] of await picturesOf(workbook, sheet))
      rows[first + row] = [...(rows[first + row] ?? []), picture];
  }
  return byName(rows);
}

/** By the row in which each begins. */
async function picturesOf({ parts }: Workbook, { relationships }: Worksheet): Promise<[number, string][]> {
  const drawing = relationships.find(({ type }) => type === "drawing")?.target;
  if (!drawing) return [];
  const pictures = await parts.relationships(drawing);
  const anchors = (await parts.text(drawing)).split(/<(?:\w+:)?(?:one|two)CellAnchor\b/).slice(1);
  const found = anchors.map(async (anchor): Promise<[number, string][]> => {
    const [, row] = /<(?:\w+:)?row>(\d+)</.exec(anchor) ?? [];
    const [, id] = /\bembed="([^"]+)"/.exec(anchor) ?? [];
    const { target } = pictures.find((each) => each.id === id) ?? {};
    return target ? [[Number(row), `${PICTURE}${crc32(await parts.bytes(target))}`]] : [];
  });
  return (await Promise.all(found)).flat();
}

/** Each line of a letter, and each row of its tables. */
async function rowsOfWord(document: OfficePackage): Promise<Rows | undefined> {
  const lines = await linesOfWord(document, /^word\/(document|header\d*|footer\d*)\.xml$/i);
  return lines.length > 0 ? byName(lines) : undefined;
}

async function linesOfWord(document: OfficePackage, wanted: RegExp): Promise<string[][]> {
  const parts = document.names.filter((name) => wanted.test(name));
  if (parts.length === 0) return [];
  const text = (await Promise.all(parts.map((part) => document.text(part)))).join("");
  const lines = text.replace(/<\/w:p>\s*<\/w:tc>/g, "<w:t>\t</w:t>").split(/<\/w:(?:p|tr)>|<w:br\b/);
  const words = (line: string) => [...line.matchAll(/<w:t(?: [^>]*)?>([^<]*)/g)].map(([, word]) => word);
  return lines.map((line) =>
    words(line)
      .join("")
      .replaceAll("&amp;", "&")
      .split(/\t| {2,}/),
  );
}

function rowsOfText(text: string): Rows | undefined {
  const rows = text.split(/\r?\n/).map((line) => line.split(/[,;\t]/));
  return rows.length > MOST_CELLS ? undefined : byName(rows);
}

/** A row keeps its name, its first words, when others come, go or are sorted. */
function byName(rows: readonly (string | undefined)[][]): Rows {
  const counts = new Map<string, number>();
  const named = rows.flatMap((cells) => {
    const row = Array.from(cells, (cell) => cell ?? "");
    const words = row.filter((cell) => !isBound(cell));
    const name =
      words.find((cell) => /\p{L}/u.test(cell)) ?? (words.join(" ").trim() || row.join(" ").trim());
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    return name ? [[count > 1 ? `${name} (${count})` : name, row] as const] : [];
  });
  return new Map(named);
}
