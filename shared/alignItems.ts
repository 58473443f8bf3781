/**
 * A fence with its end, or a list with all that stands below its numbers. Only "1." begins one right below words other than
 * a heading.
 */
const FENCE_OR_LIST =
  /^(`{3,}|~{3,}).*(?:\n(?!\1).*)*(?:\n\1.*)?|^(?:1|(?<!^[^#\s].*\n)\d{1,9})[.)] .*(?:\n(?: {2}.*|\d{1,9}[.)] .*)?$)*/gm;
const ITEM = /^(\d{1,9}[.)] ).*(?:\n(?: {2}.*)?$)*/gm;

/**
 * Markdown takes for a part of an item what begins below the first letter of its text. Models indent by two or three
 * blanks however long the number is, so from "10." on their bullets would fall out of the list.
 */
export function alignItems(markdown: string): string {
  return markdown.replace(FENCE_OR_LIST, (block, fence) => (fence ? block : block.replace(ITEM, alignItem)));
}

function alignItem(item: string, number: string): string {
  const [, indent = number] = /\n( {2,})\S/.exec(item) ?? [];
  const missing = " ".repeat(Math.max(0, number.length - indent.length));
  return item.replace(/\n(?= *\S)/g, `\n${missing}`);
}
