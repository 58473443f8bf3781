import { markTimes, removeTimesMarks } from "../../../shared/timesSigns.ts";
import { endAddresses, removeEndMarks } from "./cjkAddresses.ts";
import { keepPaths, removePathMarks } from "./filePaths.ts";

interface MarkdownNode {
  type: string;
  value?: string;
  url?: string;
  alt?: string;
  children?: MarkdownNode[];
}

/** Marks what the markdown parser would take for something else. `removeMarks` takes the marks out of what it gives. */
export function withMarks(markdown: string): string {
  return markTimes(endAddresses(keepPaths(markdown)));
}

export function removeMarks() {
  return removeFrom;
}

function removeFrom(node: MarkdownNode): void {
  for (const member of ["value", "url", "alt"] as const) {
    const text = node[member];
    if (text) node[member] = removeTimesMarks(removePathMarks(removeEndMarks(text)));
  }
  node.children?.forEach(removeFrom);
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
