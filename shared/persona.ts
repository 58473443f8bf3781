/** The file with the agent's persona, in the folder `~/.tavo`. */
export const SOUL_FILE_NAME = "SOUL.md";

/** Only the first part of the persona text, up to this length, goes into a prompt. */
export const MAX_SOUL_CHARS = 4_000;

/** Cuts where a paragraph ends, unless that would take more than half of the text. */
export function truncateAtParagraph(
  text: string,
  limit: number,
  notice = "...(性格设定已截断，请精简内容)",
): string {
  if (text.length <= limit) return text;
  const end = text.lastIndexOf("\n\n", limit);
  return `${text.slice(0, end > limit / 2 ? end : limit)}\n${notice}`;
}
