import { expect, test } from "vitest";
import { htmlAutoRenderPolicy } from "./HtmlAutoRenderPolicy.ts";
import { extractScriptUrls, hasVisibleContent, sanitizeForStreaming } from "./markup.ts";

test.each([
  [" \n", "empty"],
  ["<p>a</p><!-- b", "unterminated-comment"],
  ["<!-- <p>a</p> -->", "comment-only"],
  ['<p>a</p><div class="b', "truncated-tag"],
  ["<ul><li>a</ul>", "unbalanced-tags"],
  ["<p>a</p></p>", "unbalanced-tags"],
  ["<p>a</p><script>draw(a => a", "unbalanced-tags"],
  ['<P>a<br><img src="b"><path d="c" /></p>', "renderable"],
  [
    '<!doctype html><html><head><meta charset="utf-8"></head><body><header>a</header></body></html>',
    "renderable",
  ],
  ['<canvas id="a"></canvas><script>document.getElementById("b")</script>', "missing-script-target"],
  ['<div class="charts"></div><script>document.querySelector(".chart")</script>', "missing-script-target"],
  [
    '<div class="big chart"></div><script>document.querySelector(`.chart`); if (a <b) c("</div>")</script>',
    "renderable",
  ],
  [
    "<p data-tab>a</p><script>document.querySelectorAll('[data-tab=x]'); document.querySelector('p > b')</script>",
    "renderable",
  ],
  ["<style>p { color: red }</style><div></div>", "no-visible-content"],
  ["<details></details>", "renderable"],
])("%j is %s", (code, reason) => {
  expect(htmlAutoRenderPolicy.evaluate(code)).toEqual({ reason, autoRender: reason === "renderable" });
});

test("a page that streams in becomes visible with its content and stays so, or its frame would be loaded twice", () => {
  const head = "<!doctype html><!-- note --><style>p > b { color: red }</style><details></details><p>";
  const page = `${head}Sales</p><script>draw()</script>`;
  const visible = [...page].map((_, end) => hasVisibleContent(page.slice(0, end + 1)));
  expect([visible.indexOf(true), visible.lastIndexOf(false)]).toEqual([head.length, head.length - 1]);
});

test("a preview has no scripts and a placeholder for each chart; the libraries are named ahead", () => {
  const code = `<title>T</title><div onclick="go()">a</div><a href=" javascript:go()">b</a><script>one()</script><canvas id="c"></canvas><script src="https://esm.sh/x">`;
  expect(sanitizeForStreaming(code, "Soon")).toBe(
    '<div>a</div><a>b</a><div data-chart-placeholder id="c">Soon</div>',
  );
  expect(extractScriptUrls(code)).toEqual(["https://esm.sh/x"]);
});
