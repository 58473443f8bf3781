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

/** Takes the marks of `withMarks` and `endAddresses` out of what the markdown parser gives. */
export function asWritten(this: { data(): object }) {
  // Else the "--" of a signature makes a heading of what stands above, and so does the "-" of a list that is being written.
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
      // Markdown counts on from a list's first number, and makes "16. April" of "20. April" below "15. März".
      const number = Number.parseInt(source.slice(child.position?.start.offset), 10);
      child.data = { hProperties: { value: number } };
    }
    restore(child, source);
  }
}

/** The one tag that is drawn: models have no other way to put several lines into the cell of a table. */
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
