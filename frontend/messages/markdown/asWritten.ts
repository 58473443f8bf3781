import { removeMarks } from "../../../shared/markdownMarks.ts";
import { removeEndMarks } from "./cjkAddresses.ts";

interface MarkdownNode {
  type: string;
  value?: string;
  url?: string;
  alt?: string;
  title?: string | null;
  ordered?: boolean | null;
  position?: { start: { offset?: number } };
  data?: object;
  children?: MarkdownNode[];
}

/**
 * A plugin of the Markdown parser. So that Markdown doesn't misread some signs and addresses, `withMarks` and
 * `endAddresses` put invisible characters into the text. This plugin takes them out after parsing.
 */
export function asWritten(this: { data(): object }) {
  // Switches off headings that are marked by a line below them: the "--" above a signature would make a heading of the
  // line before it, and so would the "-" of a list that is still being written.
  const { micromarkExtensions } = this.data() as { micromarkExtensions?: object[] };
  micromarkExtensions?.push({ disable: { null: ["setextUnderline"] } });
  return (tree: MarkdownNode, source: unknown) => restore(tree, String(source));
}

function restore(node: MarkdownNode, source: string): void {
  for (const member of ["value", "url", "alt", "title"] as const) {
    const text = node[member];
    if (text) node[member] = removeMarks(removeEndMarks(text));
  }
  for (const child of node.children ?? []) {
    if (node.ordered) {
      // Each item keeps its written number. Markdown would count on from the first one, and turn "20. April" below "15.
      // März" into "16. April".
      const number = Number.parseInt(source.slice(child.position?.start.offset), 10);
      child.data = { hProperties: { value: number } };
    }
    restore(child, source);
  }
}

/**
 * Turns `<br>` into a line break. No other HTML tag is drawn. Models need this one: there is no other way to put
 * several lines into a table cell.
 */
export function drawLineBreaks() {
  return breakLines;
}

function breakLines(node: MarkdownNode): void {
  if (node.type === "html" && /^<br\s*\/?>$/i.test(node.value ?? "")) {
    node.type = "break";
    delete node.value;
  }
  node.children?.forEach(breakLines);
}
