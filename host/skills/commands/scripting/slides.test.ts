import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { expect, test } from "vitest";
import { Folder } from "../../../../e2e/knowledge/knowledgeFiles.ts";
import { ORDINARY_TABLE, ORDINARY_TEXTS } from "../../../../e2e/support/ordinaryTexts.ts";
import { changeTexts } from "../changeTexts.ts";
import { copySlides } from "./slides.ts";

const Deck: typeof import("pptxgenjs").default = createRequire(import.meta.url)("pptxgenjs");

test("ordinary texts and rows stand on copied slides as a script gives them", async () => {
  const folder = Folder.temporary();
  const template = new Deck();
  const body = { name: "body", type: "body", x: 1, y: 1, w: 8, h: 4 } as const;
  template.defineSlideMaster({ title: "Own", objects: [{ placeholder: { options: body, text: "" } }] });
  template.addSlide({ masterName: "Own" });
  template.addSlide().addTable([["a", "b", "c", "d"].map((text) => ({ text }))]);
  await template.writeFile({ fileName: folder.at("template.pptx") });

  const deck = await copySlides(folder.at("template.pptx"));
  const text = ORDINARY_TEXTS.join("\n");
  const rows = ORDINARY_TABLE.map((row) => row.join("\t"));
  deck.addSlide(1, [text]);
  deck.addSlide(2, { "a\tb\tc\td": rows });
  await deck.save(folder.at("new.pptx"));
  const { lines } = await changeTexts(readFileSync(folder.at("new.pptx")), {});
  expect(lines).toEqual([...text.split(/\n+/), ...rows]);
});
