import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { Components } from "react-markdown";
import { alignItems } from "../../../shared/alignItems.ts";
import { isTooIntricate } from "./cutMarkdown.ts";
import { Parsed } from "./MarkdownDocument.tsx";

/** What leads into this computer stays here: pictures of a conversation, and links to files. */
const components: Components = {
  a: ({ href = "", children }) =>
    /^(https?:|mailto:)/i.test(href) ? <a href={href}>{children}</a> : children,
  img: () => null,
  input: ({ checked }) => (checked ? "☑" : "☐"),
  table: ({ children }) => (
    <table border={1} cellPadding={4} style={{ borderCollapse: "collapse" }}>
      {children}
    </table>
  ),
};

/** An answer as mail programs, Word and Excel take it: with its own form, and without the program's fonts and colours. */
export function toPlainHtml(markdown: string): Blob {
  const text = alignItems(markdown);
  const page = document.createElement("div");
  const root = createRoot(page);
  flushSync(() =>
    root.render(isTooIntricate(text) ? <pre>{text}</pre> : <Parsed text={text} components={components} />),
  );
  for (const cell of page.querySelectorAll("td")) {
    // Excel would make 471 of the article "00471", a day of the size "10-12", and round a parcel's number.
    if (/^0\d(\d|$)|^\d+[-/]\d+$|\d{12}/.test(cell.textContent))
      cell.setAttribute("style", "mso-number-format:'\\@'");
  }
  const html = page.innerHTML;
  root.unmount();
  return new Blob([html], { type: "text/html" });
}
