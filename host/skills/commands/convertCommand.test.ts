import { spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { Folder, zipOf } from "../../../e2e/knowledge/knowledgeFiles.ts";

const convert = (source: string, target: string) =>
  spawnSync(process.execPath, [join(import.meta.dirname, "convertCommand.ts"), source, target], {
    input: "<p>Offer</p>",
    encoding: "utf8",
    // Neither LibreOffice nor a browser.
    env: { PATH: "/nowhere" },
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
