/** The space ends an address; with the invisible joiner behind it, it is found again. */
const END_MARK = " \u2060";
/** For a class of signs in an expression. */
export const CJK_PUNCTUATION =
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

export function removeEndMarks(text: string): string {
  return text.replaceAll(END_MARK, "");
}
