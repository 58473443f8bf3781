/**
 * Writes a text as its UTF-8 bytes, one character for each byte. `fetch` refuses a header with any other character,
 * such as those of a Chinese name.
 */
export function headerText(text: string): string {
  return encodeURIComponent(text).replace(/%(..)/g, (_, byte: string) =>
    String.fromCharCode(Number.parseInt(byte, 16)),
  );
}
