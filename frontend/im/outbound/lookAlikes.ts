const SIGNS = new RegExp(
  [
    // Matches web addresses and code as a whole, so that the signs in them are not replaced.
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
 * Replaces signs that chat platforms would take for formatting by similar characters, since there is no escape that all
 * platforms know. Otherwise "60*40*30 cm" would lose its stars to italics, "3~5 days, 10~15 days" would be struck out,
 * ">500 pcs" would become a quotation, and a list of the positions 2, 5 and 7 would be numbered 2, 3 and 4.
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
    // A star or tilde formats nothing if the text has no second one, so it stays.
    const isAlone = sign !== ">" && markdown.indexOf(sign) === markdown.lastIndexOf(sign);
    const { [sign]: lookAlike } = LOOK_ALIKES;
    return isAlone || !lookAlike ? found : lookAlike.repeat(found.length);
  });
}
