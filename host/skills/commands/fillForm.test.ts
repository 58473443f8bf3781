import { type PDFDict, PDFDocument, PDFName, type PDFObject } from "@cantoo/pdf-lib";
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

test("of boxes with one name, that of the value is ticked", async () => {
  const pdf = await PDFDocument.create();
  const [page, batteries] = [pdf.addPage(), pdf.getForm().createCheckBox("batteries")];
  for (const value of ["Yes", "No"]) {
    batteries.addToPage(page);
    const looks = batteries.acroField.getWidgets().at(-1)?.getAppearances()?.normal as PDFDict;
    const ticked = looks.get(PDFName.of("Yes"));
    looks.delete(PDFName.of("Yes"));
    looks.set(PDFName.of(value), ticked as PDFObject);
  }
  const filled = await fillForm(await pdf.save(), { batteries: "No" });
  expect(await describeForm(filled)).toEqual(['"batteries": "No" of ["Yes","No"]']);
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

test.each([
  ["the field has its look", false],
  ["each place of the field has one", true],
])(
  "an address that is longer than its field is written smaller, and not the name that takes its place: %s",
  async (_, isInPlaces) => {
    const pdf = await PDFDocument.create();
    const field = pdf.getForm().createTextField("to");
    field.addToPage(pdf.addPage(), { width: 120, height: 20 });
    if (isInPlaces) {
      for (const place of field.acroField.getWidgets()) place.setDefaultAppearance("/Helv 12 Tf 0 g");
      field.acroField.dict.delete(PDFName.of("DA"));
    }
    const to = "Lumo GmbH\nHafenstrasse 12, 20457 Hamburg";
    const sizeIn = async (bytes: Uint8Array) => {
      const { acroField } = (await PDFDocument.load(bytes)).getForm().getTextField("to");
      const look =
        acroField.getWidgets()[0]?.getDefaultAppearance() ?? acroField.getDefaultAppearance() ?? "";
      return Number(/([\d.]+) Tf/.exec(look)?.[1]);
    };
    const filled = await fillForm(await pdf.save({ updateFieldAppearances: false }), { to });
    const font = pdf.getForm().getDefaultFont();
    expect(font.widthOfTextAtSize(to.replace("\n", " "), await sizeIn(filled))).toBeLessThan(120);
    expect(await sizeIn(await fillForm(filled, { to: "Arte" }))).toBeGreaterThan(9);
  },
);
