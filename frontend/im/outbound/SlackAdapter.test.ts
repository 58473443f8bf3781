import { expect, test } from "vitest";
import { SlackAdapter } from "./SlackAdapter.ts";

const adapter = new SlackAdapter();
const shown = (content: string) =>
  adapter.chunkContent(content).map((piece) => {
    const [section] = adapter.formatOutbound({ content: piece }).blocks as { text: { text: string } }[];
    return section?.text.text ?? "";
  });
const table = (head: string, ...rows: string[]) =>
  [head, head.replace(/[^|]+/g, "---"), ...rows].map((row) => `| ${row} |`).join("\n");

test("an offer's table can be read", () => {
  const offer = table("型号 | Price", "**SL-100** | EUR 4.20", "太阳能灯 | <5");
  expect(shown(`**Offer**\n\n${offer}\n\n- FOB`)).toEqual([
    [
      "*Offer*\n\n```",
      "型号      Price",
      "--------  --------",
      "SL-100    EUR 4.20",
      "太阳能灯  &lt;5",
      "```\n\n• FOB",
    ].join("\n"),
  ]);
  const details = "IP65, 2 m cable, three years of warranty, packed in a box of recycled card";
  expect(shown(table("Item | Price | Details", `SL-100 | 4.20 | ${details}`, "SL-200 || "))).toEqual([
    `• *SL-100* · Price: 4.20 · Details: ${details}\n• *SL-200*`,
  ]);
});

test("a long table is one in each message, and all of them fit", () => {
  const rows = Array.from({ length: 200 }, (_, row) => `SL-${row} | <${row}>`);
  const pieces = shown(table("Item | Price", ...rows));
  expect(pieces.length).toBeGreaterThan(1);
  for (const piece of pieces) {
    expect(piece).toMatch(/^```\n(?:[^`]+\n)+```$/);
    expect(piece.length).toBeLessThanOrEqual(3000);
  }
  expect(pieces.join("").match(/SL-\d+/g)).toHaveLength(200);
});

test("code stays as it is", () => {
  const code = "```\n- a ** b ** c\n| a |\n| - |\n```";
  expect(shown(code)).toEqual([code]);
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
