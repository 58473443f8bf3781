/** `toLowerCase` makes two characters of "İ", so that a search for "istanbul" would miss "İstanbul". */
export function lowerCase(text: string): string {
  return text.replaceAll("İ", "i").toLowerCase();
}
