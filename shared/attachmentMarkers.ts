/** How a message's text names an attached file or folder; the Chinese form is an older one, for images. */
const MARKER = /\[(?:Attachment|附件图片):\s*`([\s\S]*?)`\]\s*/g;

/** Appends a marker for each attached path, where models and `splitAttachmentMarkers` find it. */
export function withAttachmentMarkers(text: string, paths: readonly string[]): string {
  // A path that contains "`]" would end the marker early, and the rest of the path would look like the user's own
  // words.
  const markers = paths.map((path) => `[Attachment: \`${path.replaceAll("`]", "` ]")}\`]`).join("\n");
  return [text, markers].filter(Boolean).join("\n\n");
}

/** What the user typed, and the paths of what he attached. */
export function splitAttachmentMarkers(text: string): { text: string; paths: string[] } {
  const paths = [...text.matchAll(MARKER)].map((marker) => marker[1] as string);
  return { text: paths.length > 0 ? text.replace(MARKER, "").trim() : text, paths };
}

/**
 * Breaks the markers in a text that others have written: with one, they could name any file as if the user had attached
 * it.
 */
export function withoutMarkers(text: string): string {
  return text.replace(/\[(?=(?:Attachment|附件图片):)/g, "[ ");
}
