import { expect, test } from "vitest";
import { SlackAdapter } from "./SlackAdapter.ts";

const adapter = new SlackAdapter();
const shown = (content: string) =>
  adapter.chunkContent(content).map((piece) => {
    const [section] = adapter.formatOutbound({ content: piece }).blocks as { text: { text: string } }[];
    return section?.text.text ?? "";
  });
test.each([
  ["[price list](sources/price%20list%20(csv).md)", "price list"],
  ["[offer.xlsx](/home/lena/offer.xlsx)", "offer.xlsx"],
  ["[报价](C:\\Users\\lena\\报价 (2).xlsx)", "报价"],
  [
    "[catalogue](https://lamps.example/catalogue(1).pdf)",
    "<https://lamps.example/catalogue(1).pdf|catalogue>",
  ],
  ["[notes](https://lamps.example/notes.md)", "<https://lamps.example/notes.md|notes>"],
])("a link is one only where others can open it: %s", (link, expected) => {
  expect(shown(`See ${link}.`)).toEqual([`See ${expected}.`]);
});
