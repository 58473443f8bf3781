import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import type { ChatToolCall } from "../../../shared/conversation.ts";
import { searchResultsOf } from "../sources/searchResults.ts";
import { MarkdownDocument } from "./MarkdownDocument.tsx";
import { MarkdownScope } from "./MarkdownScope.ts";

const found = ["One", "Two", "Three"].map((title) => ({ title, url: `https://example.com/${title}` }));
const search = { name: "web_search", result: `<!--SEARCH_JSON:${JSON.stringify(found)}-->` } as ChatToolCall;

/** Its text, with "<Title>" for a badge and "{label}" for a link inside the program. */
function drawn(content: string): string {
  const scope = { streaming: false, searchResults: searchResultsOf([search]), onDocumentLinkClick() {} };
  return renderToStaticMarkup(
    <MarkdownScope value={scope}>
      <MarkdownDocument content={content} streaming={false} />
    </MarkdownScope>,
  ).replace(
    /<button[^>]* title="(\w+)"[^>]*>\d|<a role="link"[^>]*>([^<]*)|<[^>]*>|\n/g,
    (_, title, label) => (title ? `<${title}>` : label ? `{${label}}` : ""),
  );
}

test.each([
  ["a[1][3] b [4] [0] [001] [ 2]", "a<One><Three> b [4] [0] [001] [ 2]"],
  ["- **x** [2]\n  - y[1]", "x <Two>y<One>"],
  ["# a [1]\n\n**b [1]** `[1]`\n\n| c [1] |\n|-|", "a [1]b [1] [1]c [1]"],
  ["[页](../a.MD#top) [表](a.xlsx)", "{页} 表"],
  ["[a.md](a.md) [页](/home/a.md) [页](C:\\a.md) [页](file:a.md)", "a.md 页 页 页"],
])("%j is drawn as %j", (content, text) => {
  expect(drawn(content)).toBe(text);
});
