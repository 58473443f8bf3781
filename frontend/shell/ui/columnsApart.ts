/**
 * A tab can be drawn narrower than a blank: "500" and "4.20" in two columns of a mail would read as 5004.20. So each tab
 * gets a blank in front.
 */
export function columnsApart(text: string): string {
  return text.replaceAll("\t", " \t");
}
