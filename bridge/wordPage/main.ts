// Draws a Word document on an empty page, for computers that have no program to print it. Returns the settings with
// which the host prints the page.
import { parseAsync, renderDocument } from "docx-preview";

/** The parts of `docx-preview`'s parsed document that are used here. */
interface Part {
  path: string;
  rootElement: Element;
}
interface Element {
  type: string;
  children?: Element[];
  text?: string;
  charType?: string;
  fieldRun?: boolean;
}

/** Placeholders for the page number and the number of pages, which are known only when the browser prints. */
const COUNTED: Record<string, string> = { PAGE: "\uE000", NUMPAGES: "\uE001" };
const COUNTERS: Record<string, string> = { "\uE000": "pageNumber", "\uE001": "totalPages" };

const OPTIONS = { inWrapper: false, ignoreLastRenderedPageBreak: true, useBase64URL: true };
/**
 * The browser breaks the text into pages and adds the margins, so the library's own paddings go. One pixel stays on the
 * right, where the browser would cut off half of a table's border.
 */
const STYLES = `
  body { margin: 0 }
  section.docx { display: block; overflow: visible; break-after: page;
    width: auto !important; min-height: 0 !important; padding: 0 1px 0 0 !important;
    /* Lines are as high as this at least. */
    font-size: 10pt }
  section.docx:last-of-type { break-after: auto }
  section.docx > :is(header, footer) { display: none }
  .docx tr { break-inside: avoid }
  /* Word's own margin, where the document names none. */
  :where(.docx td) { padding: 0 5.4pt }`;

Object.assign(globalThis, {
  async drawDocument(bytes: string) {
    const word = await parseAsync(
      Uint8Array.from(atob(bytes), (character) => character.charCodeAt(0)),
      OPTIONS,
    );
    for (const { path, rootElement } of Object.values<Part>(word.partsMap))
      if (/\/(header|footer)\d*\.xml$/.test(path)) markNumbers(rootElement);
    document.body.append(...(await renderDocument(word, OPTIONS)));
    const settings = printSettings();
    document.body.append(Object.assign(document.createElement("style"), { textContent: STYLES }));
    return settings;
  },
});

/** `docx-preview` leaves out fields that Word computes. This puts placeholders in place of the page numbers. */
function markNumbers(part: Element): void {
  let field: string | undefined;
  const mark = (element: Element) => {
    if (element.charType === "end") field = undefined;
    if (element.type === "instruction") {
      field = COUNTED[element.text?.trim().split(/\s/)[0] ?? ""];
      if (field) Object.assign(element, { type: "text", text: field });
    } else if (field && element.type === "text") element.text = "";
    element.children?.forEach(mark);
    if (element.children?.some(({ text }) => text)) element.fieldRun = false;
  };
  mark(part);
}

/** Paper, header and footer are those of the document's first section, since the browser can print only one kind. */
function printSettings() {
  const section = document.querySelector<HTMLElement>("section.docx");
  if (!section) throw new Error("The document is empty");
  const { paddingTop, paddingBottom, paddingLeft, paddingRight, minHeight } = getComputedStyle(section);
  const header = section.querySelector<HTMLElement>(":scope > header");
  const footer = section.querySelector<HTMLElement>(":scope > footer");
  const inches = (length: string | number) => Number.parseFloat(String(length)) / 96;
  const styles = [...document.querySelectorAll("style")].map((style) => style.outerHTML).join("");
  const onEachPage = (part: HTMLElement | null, edge: string) => {
    for (const block of part?.querySelectorAll<HTMLElement>("p :is(div, p)") ?? []) blockInLine(block);
    const content = part?.innerHTML.replace(
      /[\uE000\uE001]/g,
      (mark) => `<span class="${COUNTERS[mark]}"></span>`,
    );
    const place = `position: absolute; ${edge}; left: ${paddingLeft}; right: ${paddingRight}; font-size: 10pt`;
    return `${styles}<div class="docx" style="${place}">${content ?? ""}</div>`;
  };
  const below = (part: HTMLElement) => section.offsetHeight - part.offsetTop;
  return {
    paperWidth: inches(section.offsetWidth),
    paperHeight: inches(minHeight),
    // A tall letterhead in the header moves the text down.
    marginTop: inches(header ? header.offsetTop + header.offsetHeight : paddingTop),
    marginBottom: inches(footer ? below(footer) : paddingBottom),
    marginLeft: inches(paddingLeft),
    marginRight: inches(paddingRight),
    displayHeaderFooter: true,
    headerTemplate: onEachPage(header, `top: ${header?.offsetTop}px`),
    footerTemplate: onEachPage(footer, `bottom: ${footer && below(footer) - footer.offsetHeight}px`),
  };
}

/**
 * Replaces a block inside a paragraph by a `span`. The header is passed on as HTML text, and a parser would end the
 * paragraph where the block begins.
 */
function blockInLine(block: HTMLElement): void {
  const { className, style, childNodes } = block;
  const span = Object.assign(document.createElement("span"), { className });
  span.style.cssText = `display: block; ${style.cssText}`;
  span.append(...childNodes);
  block.replaceWith(span);
}
