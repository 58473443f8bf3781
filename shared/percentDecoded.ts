/** A text without its percent encoding; one that is not encoded, such as "100%", stays as it is. */
export function percentDecoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
