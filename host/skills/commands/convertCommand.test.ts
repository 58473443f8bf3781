import { spawnSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { Folder, sample, zipOf } from "../../../e2e/knowledge/knowledgeFiles.ts";
import { lacks } from "../../../e2e/support/systemPackages.ts";
import { OfficePackage } from "../../../shared/workbook/OfficePackage.ts";
import { openPdf } from "../../files/openPdf.ts";
import { newBook } from "./scripting/workbook.ts";

/** Without a path there is neither LibreOffice nor a browser. */
const convert = (source: string, target: string, PATH = "/nowhere") =>
  spawnSync(process.execPath, [join(import.meta.dirname, "convertCommand.ts"), source, target], {
    input: "<p>Offer</p>",
    encoding: "utf8",
    env: { PATH },
  });

test("a file of a kind that it can't make is no success", () => {
  expect(convert("-", Folder.temporary().at("offer.png"))).toMatchObject({
    status: 1,
    stderr: expect.stringContaining("For pictures of the pages, name no target"),
  });
});

test.each([
  ["<w:p><c:chart/></w:p>", /^No office program has printed it: charts/],
  ["<w:p><w:drawing><pic:pic/></w:drawing></w:p>", /^$/],
])("what the browser leaves out of a Word document is told: %s", async (content, told) => {
  const source = Folder.temporary().at("offer.docx");
  writeFileSync(source, await zipOf({ "word/document.xml": content }));
  expect(convert(source, `${source}.pdf`).stdout).toMatch(told);
});

/** What LibreOffice makes of it, which many have in place of Office. */
async function printed(file: string): Promise<string> {
  convert(file, `${file}.pdf`, process.env.PATH);
  const loading = openPdf(new Uint8Array(readFileSync(`${file}.pdf`)));
  const { items } = await (await (await loading.promise).getPage(1)).getTextContent();
  await loading.destroy();
  return items.map((item) => ("str" in item ? item.str : "")).join("");
}

test.skipIf(lacks("libreoffice-writer"))(
  "where changes are tracked, the PDF has the new price alone",
  async () => {
    const parts = await OfficePackage.open(sample("tracked.docx"));
    const name = "word/document.xml";
    // The former price had been new itself.
    const text = (await parts.text(name)).replace(
      /<w:del .*?<\/w:del>/s,
      '<w:ins w:id="9" w:author="Anna">$&</w:ins>',
    );
    const offer = Folder.temporary({ "offer.docx": await parts.with(new Map([[name, text]])) });
    expect(await printed(offer.at("offer.docx"))).toContain("每箱运费 135 元");
  },
);

test.skipIf(lacks("libreoffice-calc"))(
  "a text of several lines is whole in the PDF of a new workbook",
  async () => {
    const offer = Folder.temporary().at("offer.xlsx");
    const book = newBook();
    book.SetSheetCol("Sheet1", "A1", ["Terms", "FOB\nNingbo\nby\nsea"]);
    await book.save(offer);
    expect(await printed(offer)).toBe("TermsFOBNingbobysea");
  },
);
