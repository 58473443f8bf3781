/** A request header takes nothing but bytes, and `fetch` fails for any other character: a Chinese name goes as UTF-8. */
export function headerText(text: string): string {
  return encodeURIComponent(text).replace(/%(..)/g, (_, byte: string) =>
    String.fromCharCode(Number.parseInt(byte, 16)),
  );
}
