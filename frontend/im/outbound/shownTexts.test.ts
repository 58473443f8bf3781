import { convert } from "html-to-text";
import { marked } from "marked";
import { expect, test, vi } from "vitest";
import { changesOf, ORDINARY_TABLE, ORDINARY_TEXTS } from "../../../e2e/support/ordinaryTexts.ts";
import type { BaseAdapter } from "./BaseAdapter.ts";
import { DingtalkAdapter } from "./DingtalkAdapter.ts";
import { plainTextOf } from "./plainTextOf.ts";
import { SlackAdapter } from "./SlackAdapter.ts";

/** What one reads of a message. Nothing is known of DingTalk's own reader: this one takes each sign that any Markdown has. */
const readers = {
  async dingtalk(content: string) {
    const { markdown } = await payloadOf(new DingtalkAdapter(), content);
    const selectors = [
      { selector: "a", options: { ignoreHref: true } },
      { selector: "ul", options: { itemPrefix: "• " } },
      { selector: "hr", options: { length: 3 } },
      { selector: "table", format: "dataTable", options: { uppercaseHeaderCells: false } },
    ];
    const html = await marked(markdown.text);
    return convert(html, { wordwrap: false, whitespaceCharacters: "\n", selectors }).trim();
  },
  async slack(content: string) {
    const { blocks } = await payloadOf(new SlackAdapter(), content);
    const withoutQuotes: string = blocks[0].text.text.replace(/^&gt; ?/gm, "");
    return withoutQuotes.replaceAll("&lt;", "<").replaceAll("&gt;", ">").replaceAll("&amp;", "&");
  },
  wechat: async (content: string) => plainTextOf(content),
};

async function payloadOf(adapter: BaseAdapter, content: string) {
  const send = vi.spyOn(adapter, "sendOutbound").mockResolvedValue();
  await adapter.sendMessage("", { content });
  // biome-ignore lint/suspicious/noExplicitAny: each platform has its own form
  return send.mock.calls[0]?.[1] as any;
}

test.each([
  [
    "dingtalk",
    {
      "3~5天发货，大货30~45天": "3～5天发货，大货30～45天",
      "12~15美元": "12～15美元",
      "10%~15%": "10%～15%",
      "周一~周五": "周一～周五",
      "30*40*50 cm": "30×40×50 cm",
      "M8*20 and M10*30": "M8×20 and M10×30",
      "(3+2)*4*5": "(3+2)×4×5",
      ">500 pcs: $4.20": "＞500 pcs: $4.20",
      ">=1000": "＞=1000",
      "15. März: 500": "15.\u00a0März: 500",
      "20. April: 300": "20.\u00a0April: 300",
      // What Markdown means by them.
      "* plus VAT": "• plus VAT",
      "- none -": "• none -",
      "# 5": "5",
      "<info@buyer.example>": "info@buyer.example",
      "&amp;": "&",
      __init__: "init",
      "    four blanks": "four blanks",
    },
  ],
  [
    "slack",
    { ">500 pcs: $4.20": "＞500 pcs: $4.20", ">=1000": "＞=1000", "# 5": "*5*", "- none -": "• none -" },
  ],
  ["wechat", { "* plus VAT": "• plus VAT", "# 5": "5", "- none -": "• none -" }],
] as const)("on %s texts are read as they were written", async (platform, changes) => {
  const end = "\n7~8 pcs, 4*5*6 cm";
  const shown = await Promise.all(ORDINARY_TEXTS.map((text) => readers[platform](text + end)));
  expect(changesOf(shown.map((text) => text.slice(0, text.lastIndexOf("\n")).trimEnd()))).toEqual(changes);
});

test("an article number can be copied from a short answer", async () => {
  const answer = "TB-30*40, 3~5 days";
  expect(await payloadOf(new DingtalkAdapter(), answer)).toMatchObject({ markdown: { text: answer } });
});

test("lines, tables and numbers keep their places", async () => {
  const [head = "", ...rows] = ORDINARY_TABLE.map((row) => {
    const cells = row.map((cell) => cell.replaceAll("|", "\\|").replaceAll("\n", "<br>"));
    return `| ${cells.join(" | ")} |`;
  });
  const answer = `Weg 1
53111 Bonn
${[head, "|---|---|---|---|", ...rows].join("\n")}

15. März: 500
20. April: 300

1. Lamps
   - >500 pcs: $4.20
2. See https://buyer.example/a~b and \`=3*4*5\``;
  const shown = await readers.dingtalk(answer);
  expect(shown.replace(/ +$/gm, "").replaceAll("\u00a0", " ")).toBe(`Weg 1
53111 Bonn

               Size       Old        New
00471          30×40×50              4.20
Lamp | white   3/4"       100
Weg 1          10-12      1,250.00   12,50
53111 Bonn

15. März: 500
20. April: 300

 1. Lamps
    • ＞500 pcs: $4.20
 2. See https://buyer.example/a~b and =3*4*5`);
});
