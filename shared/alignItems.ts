/**
 * Matches a fenced code block, or a numbered list with everything that is indented below its items. Right below a line
 * of text other than a heading, only "1." begins a list, as in Markdown.
 */
const FENCE_OR_LIST =
  /^(`{3,}|~{3,}).*(?:\n(?!\1).*)*(?:\n\1.*)?|^(?:1|(?<!^[^#\s].*\n)\d{1,9})[.)] .*(?:\n(?: {2}.*|\d{1,9}[.)] .*)?$)*/gm;
const ITEM = /^(\d{1,9}[.)] ).*(?:\n(?: {2}.*)?$)*/gm;

/**
 * Indents what belongs to a list item as far as Markdown demands: to the first letter of the item's text. Models indent
 * by two or three blanks however long the number is, so from "10." on their bullets would fall out of the list.
 */
export function alignItems(markdown: string): string {
  return markdown.replace(FENCE_OR_LIST, (block, fence) => (fence ? block : block.replace(ITEM, alignItem)));
}

function alignItem(item: string, number: string): string {
  const [, indent = number] = /\n( {2,})\S/.exec(item) ?? [];
  const missing = " ".repeat(Math.max(0, number.length - indent.length));
  return item.replace(/\n(?= *\S)/g, `\n${missing}`);
}
