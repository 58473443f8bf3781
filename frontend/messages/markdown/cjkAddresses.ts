/**
 * Added where Chinese punctuation follows a web address, since Markdown would let the address run on to the next space.
 * The invisible character tells this space from others, so that it can be removed again.
 */
const END_MARK = " \u2060";
/** Chinese punctuation, written to stand between the "[" and "]" of a regular expression. */
export const CJK_PUNCTUATION =
  "\\u2018-\\u201d\\u2026\\u3000-\\u303f\\uff01-\\uff0f\\uff1a-\\uff20\\uff3b-\\uff40\\uff5b-\\uff65";
/** A web address in running text: neither the target of a markdown link nor in angle brackets. */
const BARE_ADDRESS = new RegExp(
  `(?<!\\]\\(\\s*|\\]:\\s*|<)(?:https?://|www\\.)[^\\s<>${CJK_PUNCTUATION}]+(?=[${CJK_PUNCTUATION}])`,
  "gi",
);

/**
 * Ends each address of a text where Chinese punctuation begins. By the rules of GitHub's markdown it would run on to
 * the next space, and Chinese has none. After parsing, `removeEndMarks` takes the marks out again, also from code.
 */
export function endAddresses(markdown: string): string {
  return markdown.replace(BARE_ADDRESS, `$&${END_MARK}`);
}

export function removeEndMarks(text: string): string {
  return text.replaceAll(END_MARK, "");
}
