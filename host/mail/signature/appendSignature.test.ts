import { expect, test } from "vitest";
import { appendHtmlSignature, appendTextSignature, signatureHtmlToText } from "./appendSignature.ts";

const html = "<b>Li Wei</b><div>Sales, Ningbo Tools &amp; Co</div><ul><li>+86 574</li></ul>";
const text = "Li Wei\nSales, Ningbo Tools & Co\n• +86 574";

test("the text form keeps the lines that the editor shows", () => {
  expect(signatureHtmlToText(html)).toBe(text);
});

test.each([
  ["Our offer is attached.", true],
  [`With regards to your order: ${"it leaves the port next week. ".repeat(2)}`, true],
  ["Our offer is attached.\n\nBest  Regards,\nAnna", false],
  [`Our offer is attached.\n${text}`, false],
  [`<p>Our offer is attached.</p>${html}`, false],
  ["Li Wei Sales, Ningbo Tools Ltd. (a colleague's version)", false],
])("%j is signed: %s", (body, isSigned) => {
  expect(appendTextSignature(body, text)).toBe(isSigned ? `${body}\n\n--\n${text}` : body);
  expect(appendHtmlSignature(body, html)).toBe(isSigned ? `${body}<br><br>--<br>${html}` : body);
});
