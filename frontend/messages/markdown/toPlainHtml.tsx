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
  const html = page.innerHTML;
  root.unmount();
  return new Blob([html], { type: "text/html" });
}
