import { PDFDocument } from "@cantoo/pdf-lib";
import { expect, test } from "vitest";
import { describeForm, fillForm } from "./fillForm.ts";

test("fields without a value are empty, of each kind", async () => {
  const pdf = await PDFDocument.create();
  const [page, form] = [pdf.addPage(), pdf.getForm()];
  form.createTextField("date").addToPage(page);
  const country = form.createDropdown("country");
  country.addOptions(["DE", "FR"]);
  country.addToPage(page);
  form.createRadioGroup("term").addOptionToPage("FOB", page);
  const filled = await fillForm(await pdf.save(), { date: "1 May", country: "FR", term: "FOB" });
  expect(await describeForm(filled)).toEqual([
    '"date": "1 May"',
    '"country": ["FR"] of ["DE","FR"]',
    '"term": "FOB" of ["FOB"]',
  ]);
  expect(await describeForm(await fillForm(filled, { date: null, country: null, term: null }))).toEqual([
    '"date": ""',
    '"country": [] of ["DE","FR"]',
    '"term": undefined of ["FOB"]',
  ]);
});

test("a form that is locked against all but filling is filled, and once more", async () => {
  const pdf = await PDFDocument.create();
  pdf.getForm().createTextField("date").addToPage(pdf.addPage());
  pdf.encrypt({ ownerPassword: "office", permissions: { fillingForms: true } });
  const filled = await fillForm(await pdf.save(), { date: "1 May" });
  expect(await describeForm(await fillForm(filled, { date: "2 May" }))).toEqual(['"date": "2 May"']);
});

test("a field that takes text with looks is named as the others are", async () => {
  const pdf = await PDFDocument.create();
  pdf.getForm().createTextField("remarks").enableRichFormatting();
  expect(await describeForm(await pdf.save({ updateFieldAppearances: false }))).toEqual(['"remarks": ""']);
});

test("an address that is longer than its field is written smaller, and not the name that takes its place", async () => {
  const pdf = await PDFDocument.create();
  pdf.getForm().createTextField("to").addToPage(pdf.addPage(), { width: 120, height: 20 });
  const to = "Lumo GmbH\nHafenstrasse 12, 20457 Hamburg";
  const sizeIn = async (bytes: Uint8Array) => {
    const field = (await PDFDocument.load(bytes)).getForm().getTextField("to").acroField;
    return Number(/([\d.]+) Tf/.exec(field.getDefaultAppearance() ?? "")?.[1]);
  };
  const filled = await fillForm(await pdf.save(), { to });
  const font = pdf.getForm().getDefaultFont();
  expect(font.widthOfTextAtSize(to.replace("\n", " "), await sizeIn(filled))).toBeLessThan(120);
  expect(await sizeIn(await fillForm(filled, { to: "Arte" }))).toBeGreaterThan(9);
});
