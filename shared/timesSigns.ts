/** Stands for an asterisk between letters or digits: "60*40*30 cm" is no emphasis, "这是*重点*" is one. */
const TIMES_MARK = "\u2063";
const TIMES = /(?<=[a-z\d])\*(?=[a-z\d])|(?<=\d)\*(?=\p{L})/giu;

export function markTimes(markdown: string): string {
  return markdown.replace(TIMES, TIMES_MARK);
}

export function removeTimesMarks(text: string): string {
  return text.replaceAll(TIMES_MARK, "*");
}
