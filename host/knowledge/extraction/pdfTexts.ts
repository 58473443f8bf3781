import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";
import { AnnotationType } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { PlacedText } from "./pdfLines.ts";

/** The flags of fields that are hidden (2) or not shown on a screen (32). */
const HIDDEN = 2 | 32;

type Field = Awaited<ReturnType<PDFPageProxy["getAnnotations"]>>[number];

/**
 * Returns the fields of forms, and texts that somebody has typed onto a page later. Other annotations are not read,
 * because a manual may have thousands of links.
 */
export async function fieldsOf(document: PDFDocumentProxy): Promise<Field[]> {
  const types = new Set([AnnotationType.WIDGET, AnnotationType.FREETEXT]);
  return (await document.getAnnotationsByType(types, new Set())) ?? [];
}

/** Returns the texts of a page with their places. The contents of form fields are inserted where they belong. */
export async function textsOn(page: PDFPageProxy, fields: readonly Field[]): Promise<PlacedText[]> {
  const { items } = await page.getTextContent();
  const texts = items.flatMap((item) =>
    "str" in item && item.str.trim() ? placed(item.str, item.transform as number[], item.width) : [],
  );
  for (const field of fields) {
    if (field.pageIndex !== page.pageNumber - 1 || field.annotationFlags & HIDDEN || field.pushButton)
      continue;
    const text = textOf(field);
    if (text) insert(text, turnedBox(field.rect, page.rotate / 90), texts);
  }
  return texts;
}

/**
 * Turns the coordinates so that the text runs from left to right. Many tables are printed sideways, and one has to turn
 * the page to read them.
 */
function placed(text: string, [a = 1, b = 0, c = 0, d = 0, ...place]: number[], width: number): PlacedText {
  const [x, y] = turned(place, Math.round(Math.atan2(b, a) / (Math.PI / 2)));
  return { text, x, y, width, size: Math.hypot(c, d) || 1 };
}

function turned([x = 0, y = 0]: number[], quarters: number): [number, number] {
  const places: [number, number][] = [
    [x, y],
    [y, -x],
    [-x, -y],
    [-y, x],
  ];
  return places.at(quarters % 4) ?? [x, y];
}

function textOf(field: Field): string {
  const { fieldValue, options, textContent } = field;
  if (field.checkBox || field.radioButton) {
    return fieldValue === (field.exportValue ?? field.buttonValue) ? "☒" : "☐";
  }
  const shown = (value: string) =>
    options?.find((option: Field) => option.exportValue === value)?.displayValue ?? value;
  return (textContent ?? [fieldValue ?? ""].flat().map(shown)).join("\n");
}

interface Box {
  left: number;
  right: number;
  bottom: number;
  top: number;
}

function turnedBox(rect: number[], quarters: number): Box {
  const [one, other] = [turned(rect.slice(0, 2), quarters), turned(rect.slice(2), quarters)];
  const [left, right] = [Math.min(one[0], other[0]), Math.max(one[0], other[0])];
  return { left, right, bottom: Math.min(one[1], other[1]), top: Math.max(one[1], other[1]) };
}

/**
 * Inserts the text of a form field: on the line of the nearest text beside the field or, if there is none, below the
 * nearest line above it.
 */
function insert(text: string, { left, right, bottom, top }: Box, texts: PlacedText[]): void {
  const isBeside = ({ y, size }: Omit<PlacedText, "text">) => y + size / 3 > bottom && y + size / 3 < top;
  const distance = (each: PlacedText | undefined) => {
    if (each && isBeside(each)) return Math.max(0, each.x - right, left - each.x - each.width);
    return each && each.y > bottom ? 1e4 + each.y - bottom : 1e8;
  };
  let place = texts.reduce((best, each, next) => (distance(each) < distance(texts[best]) ? next : best), 0);
  const near = texts[place] ?? { x: 0, y: Number.NaN, width: 0, size: 10 };
  // The field may be as wide as the page, so the width of its text is estimated: a character is about half as wide as
  // it is high.
  const widthFrom = (x: number) => Math.max(0, Math.min(right - x, near.size * (1 + text.length / 2)));
  if (isBeside(near)) {
    const isAfter = near.x <= left;
    // Many labels end with a line to write on, which runs under the field. The field's text is put behind the end of
    // that line.
    const x = isAfter ? Math.max(left, near.x + near.width + near.size / 4) : left;
    texts.splice(place + (isAfter ? 1 : 0), 0, { ...near, text, x, width: widthFrom(x) });
  } else {
    while (Math.abs((texts[place]?.y ?? Number.NaN) - near.y) < 1) place++;
    texts.splice(place, 0, { text, x: left, y: bottom, width: widthFrom(left), size: near.size });
  }
}
