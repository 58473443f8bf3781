/*
 * Lists the fields of a PDF form and writes values into them. Text that the library's own font can
 * write is left to the library. Other text, such as Chinese, is printed by way of an HTML page,
 * with one strip for each place where the field shows, and the strips then become the look of
 * those places. The field itself holds the text either way.
 */
import { createRequire } from "node:module";
import type { PDFDropdown, PDFTextField, PDFWidgetAnnotation } from "@cantoo/pdf-lib";
import { escapeXml } from "../../shared/workbook/xml.ts";
import { printPage } from "./convert/printPage.ts";

// The package has the library in this form alone.
const library: typeof import("@cantoo/pdf-lib") = createRequire(import.meta.url)("@cantoo/pdf-lib");
const { PDFDocument, PDFButton, PDFCheckBox, PDFSignature, PDFTextField: TextField } = library;

export type FormValues = Record<string, string | boolean>;

/** What the font can write that every reader of PDFs has. The library puts "?" for all else. */
const PLAIN = /^[\n\x20-\x7E\xA0-\xFF€‘’“”–—•…]*$/;
/** In points. The text of a field stands in a strip of its own. */
const PAGE = { width: 2000, height: 14_000 };
const LARGEST_TEXT = 12;

/** Each field with its value, and what else can be chosen. */
export async function describeForm(bytes: Uint8Array): Promise<string[]> {
  const form = (await PDFDocument.load(bytes)).getForm();
  return form.getFields().flatMap((field) => {
    // JSON escapes line breaks, so each field stays on one line, as in "City": "Bonn".
    const describe = (value: unknown) => `${JSON.stringify(field.getName())}: ${JSON.stringify(value)}`;
    if (field instanceof PDFButton || field instanceof PDFSignature) return [];
    if (field instanceof TextField) return describe(field.getText() ?? "");
    if (field instanceof PDFCheckBox) return describe(field.isChecked());
    // What is left is treated as a list with choices, for example "Country": ["DE"] of
    // ["DE","FR"].
    const list = field as PDFDropdown;
    return `${describe(list.getSelected())} of ${JSON.stringify(list.getOptions())}`;
  });
}

export async function fillForm(bytes: Uint8Array, values: FormValues): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(bytes);
  const form = pdf.getForm();
  const drawn: { widget: PDFWidgetAnnotation; field: PDFTextField; text: string }[] = [];
  for (const [name, value] of Object.entries(values)) {
    const field = form.getField(name);
    const text = String(value);
    if (field instanceof PDFCheckBox) value ? field.check() : field.uncheck();
    else if (!(field instanceof TextField)) (field as PDFDropdown).select(text);
    else {
      field.setText(text);
      if (PLAIN.test(text)) continue;
      // `setText` has marked the field as changed, and `save` would draw changed fields anew in
      // the library's font. So this has to come after the one and before the other.
      form.markFieldAsClean(field.ref);
      drawn.push(...field.acroField.getWidgets().map((widget) => ({ widget, field, text })));
    }
  }
  if (drawn.length > 0) {
    let top = 0;
    const strips = drawn.map(({ widget, field, text }) => {
      const { width, height } = widget.getRectangle();
      // A field 10 pt high gets text of 6.5 pt, and one of 30 pt is held at 12.
      const size = Math.min(LARGEST_TEXT, height * 0.65);
      const lines = field.isMultiline() ? "pre-wrap" : `pre; line-height: ${height - 2}pt`;
      const border = widget.getAppearanceCharacteristics()?.getBorderColor()?.length ? "solid" : "none";
      const place = `top: ${top}pt; width: ${width}pt; height: ${height}pt`;
      const style = `${place}; font-size: ${size}pt; white-space: ${lines}; border-style: ${border}`;
      // PDF counts upwards from the bottom of the page, the style downwards from its top. A first
      // strip 20 pt high lies between 14,000 and 13,980, and the next one begins where it ends.
      const strip = { left: 0, right: width, top: PAGE.height - top, bottom: PAGE.height - top - height };
      top += height;
      return { strip, html: `<div style="${style}">${escapeXml(text)}</div>` };
    });
    const page = `<style>@page { size: ${PAGE.width}pt ${PAGE.height}pt; margin: 0 }
      div { position: absolute; left: 0; box-sizing: border-box; padding: 0 2pt; border-width: 1pt;
        font-family: Arial, sans-serif }</style>${strips.map(({ html }) => html).join("")}`;
    const [texts] = (await PDFDocument.load(await printPage(page))).getPages();
    for (const [place, { strip }] of strips.entries()) {
      if (!texts) break;
      const look = await pdf.embedPage(texts, strip);
      await look.embed();
      // `strips` has the order of `drawn`, so one index finds both.
      drawn[place]?.widget.setNormalAppearance(look.ref);
    }
  }
  return pdf.save();
}
