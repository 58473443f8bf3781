interface MarkdownNode {
  value?: string;
  url?: string;
  children?: MarkdownNode[];
}

/** The space ends an address; with the invisible joiner behind it, it is found again. */
const END_MARK = " \u2060";
const CJK_PUNCTUATION =
  "\\u2018-\\u201d\\u2026\\u3000-\\u303f\\uff01-\\uff0f\\uff1a-\\uff20\\uff3b-\\uff40\\uff5b-\\uff65";
/** Not the target of a markdown link, nor in angle brackets. */
const BARE_ADDRESS = new RegExp(
  `(?<!\\]\\(\\s*|\\]:\\s*|<)(?:https?://|www\\.)[^\\s<>${CJK_PUNCTUATION}]+(?=[${CJK_PUNCTUATION}])`,
  "gi",
);

/**
 * Ends the addresses of a text where Chinese punctuation begins. By the rules of GitHub's markdown they would run
 * on to the next space, and Chinese has none. `removeEndMarks` belongs to it: it leaves code as it was.
 */
export function endAddresses(markdown: string): string {
  return markdown.replace(BARE_ADDRESS, `$&${END_MARK}`);
}

export function removeEndMarks() {
  return removeFrom;
}

function removeFrom(node: MarkdownNode): void {
  if (node.value) node.value = node.value.replaceAll(END_MARK, "");
  if (node.url) node.url = node.url.replaceAll(END_MARK, "");
  node.children?.forEach(removeFrom);
}
