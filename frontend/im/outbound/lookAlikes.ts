const SIGNS = new RegExp(
  [
    // Addresses and code stay as they are.
    "https?:[!-~]+|(`+).*?\\1",
    "(?<=[a-zA-Z\\d)%])\\*(?=[a-zA-Z\\d])|(?<=[\\d)%])\\*(?=\\()|(?<=\\d)\\*{3,}(?=\\d)",
    "(?<=[\\p{L}\\d%])~(?=[\\p{L}\\d\\p{Sc}])",
    "(?<=^[ \\t]*(?:[-*+]|\\d+[.)]) +)>(?= ?[A-Z\\p{Sc}=]{0,4} ?\\d)",
    "(?<=^[ \\t]*)>(?! )(?=[A-Z\\p{Sc}=]{0,4} ?\\d)",
    "^(\\d{1,9})\\. ",
  ].join("|"),
  "gmsu",
);
const LOOK_ALIKES: Record<string, string> = { "*": "×", "~": "～", ">": "＞" };

/**
 * Chat platforms take the stars of "60*40*30 cm" for italics, "3~5 days, 10~15 days" for struck out and ">500 pcs" for a
 * quotation, count on from the first of the positions 2, 5 and 7, and know no common way to escape a sign.
 */
export function withLookAlikes(markdown: string): string {
  let last = 0;
  return markdown.replace(SIGNS, (found, _, number?: string) => {
    if (number) {
      const isCounted = number === "1" || Number(number) === last + 1;
      if (isCounted) last = Number(number);
      return isCounted ? found : `${number}.\u00a0`;
    }
    const sign = found.charAt(0);
    // A star or a tilde without a second one is shown as it is.
    const isAlone = sign !== ">" && markdown.indexOf(sign) === markdown.lastIndexOf(sign);
    const { [sign]: lookAlike } = LOOK_ALIKES;
    return isAlone || !lookAlike ? found : lookAlike.repeat(found.length);
  });
}
