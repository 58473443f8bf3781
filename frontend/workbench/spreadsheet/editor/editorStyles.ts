import conditionalFormatting from "@univerjs/preset-sheets-conditional-formatting/lib/index.css?raw";
import core from "@univerjs/preset-sheets-core/lib/index.css?raw";
import dataValidation from "@univerjs/preset-sheets-data-validation/lib/index.css?raw";
import filter from "@univerjs/preset-sheets-filter/lib/index.css?raw";
import findReplace from "@univerjs/preset-sheets-find-replace/lib/index.css?raw";
import hyperLink from "@univerjs/preset-sheets-hyper-link/lib/index.css?raw";
import note from "@univerjs/preset-sheets-note/lib/index.css?raw";
import sort from "@univerjs/preset-sheets-sort/lib/index.css?raw";
import table from "@univerjs/preset-sheets-table/lib/index.css?raw";
import threadComment from "@univerjs/preset-sheets-thread-comment/lib/index.css?raw";

/** In a narrow panel, the figures about the selected cells would cover the sheets' names. Only sum and count stay. */
const narrowFooter = `
  section[data-range-selector] { container-type: inline-size }
  @container (width < 640px) {
    section[data-range-selector] .univer-h-full.univer-gap-x-2 > :not(:nth-child(2), :only-child) { display: none }
  }`;

const texts = [
  core,
  conditionalFormatting,
  dataValidation,
  filter,
  findReplace,
  sort,
  table,
  hyperLink,
  note,
  threadComment,
  narrowFooter,
];

/** The editor's styles. They apply to the whole page, because the editor draws its menus outside its own element. */
let sheet: CSSStyleSheet | undefined;
let users = 0;

/**
 * Adds the editor's styles to the page. Call the returned function when the editor goes: after the last one, the styles
 * are removed.
 */
export function addEditorStyles(): () => void {
  sheet ??= makeSheet();
  if (users++ === 0) document.adoptedStyleSheets.push(sheet);
  return () => {
    if (--users === 0)
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter((each) => each !== sheet);
  };
}

function makeSheet(): CSSStyleSheet {
  const styles = new CSSStyleSheet();
  styles.replaceSync(texts.join("\n"));
  // The editor's rule for "*" is removed, since it would give every element of the page the browser's own scrollbars.
  const at = [...styles.cssRules].findIndex(
    (rule) => rule instanceof CSSStyleRule && rule.selectorText === "*",
  );
  if (at >= 0) styles.deleteRule(at);
  return styles;
}
