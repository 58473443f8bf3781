import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import Markdown, { type Components } from "react-markdown";
import { alignItems } from "../../../shared/alignItems.ts";
import { withMarks } from "./asWritten.ts";
import { cutMarkdown, isTooIntricate } from "./cutMarkdown.ts";
import { answersPlugins, keepAddress } from "./MarkdownDocument.tsx";

/** Word draws only the lines that a table names. */
const LINED = { border: 1, cellSpacing: 0, cellPadding: 4, style: { borderCollapse: "collapse" } } as const;

/** What leaves the program leads to no place on this computer. */
const elements: Components = {
  a: ({ href = "", children }) =>
    /^(https?|mailto|tel):/i.test(href) ? <a href={href}>{children}</a> : children,
  img: ({ src, alt }) => (/^https?:/i.test(`${src}`) ? <img src={`${src}`} alt={alt} /> : alt),
  table: ({ children }) => <table {...LINED}>{children}</table>,
  input: ({ checked }) => (checked ? "☑" : "☐"),
  hr: () => null,
};

/** An answer as Word, Outlook and Excel take it. Nothing for a text that would hold the window up. */
export function copiedHtml(markdown: string): string | undefined {
  const text = alignItems(markdown.replaceAll("\r\n", "\n"));
  if (cutMarkdown(text).blocks.some(isTooIntricate)) return undefined;
  const place = document.createElement("div");
  const root = createRoot(place);
  flushSync(() =>
    root.render(
      <Markdown remarkPlugins={answersPlugins} urlTransform={keepAddress} components={elements}>
        {withMarks(text)}
      </Markdown>,
    ),
  );
  place.querySelectorAll("td").forEach(keepAsText);
  const html = place.innerHTML;
  root.unmount();
  return html;
}

const AMOUNT = /^(0|[1-9]\d{0,14}|[1-9]\d{0,2}(,\d{3})+)(\.\d+)?$/;
const DATE = /^\d{4}([-/])\d\d?\1\d\d?$/;

/** A spreadsheet would make 405.1 of the tariff number 0405.10, and a day in July of 7-10 days. */
function keepAsText(cell: HTMLElement): void {
  const text = cell.textContent.trim();
  if (!/^\d[\d\s.,:/E-]*$/i.test(text) || AMOUNT.test(text) || DATE.test(text)) return;
  // Excel reads the one, LibreOffice the other.
  cell.setAttribute("style", `${cell.getAttribute("style") ?? ""}mso-number-format:'\\@'`);
  cell.setAttribute("sdnum", "1033;0;@");
}
