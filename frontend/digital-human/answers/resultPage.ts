const HTML_BLOCK = /```html\b([\s\S]*?)```/i;
const UNFINISHED_PAGE = /```html\b(?:(?!```)[\s\S])*$/i;

/** The page that an answer brings; nothing when it is a text. */
export function pageIn(answer: string): string | undefined {
  return HTML_BLOCK.exec(answer)?.[1]?.trim() || undefined;
}

/** An answer that has ended in the middle of its page, without the code of it. */
export function withoutUnfinishedPage(answer: string): string {
  return answer.replace(UNFINISHED_PAGE, "").trim();
}

/** What there is to read in an answer: of a page its words, and none of its code. */
export function wordsOf(answer: string): string {
  const page = pageIn(answer);
  if (!page) return answer;
  const { body } = new DOMParser().parseFromString(page, "text/html");
  for (const code of body.querySelectorAll("script, style")) code.remove();
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  const words: string[] = [];
  while (texts.nextNode()) words.push(texts.currentNode.textContent?.trim() ?? "");
  return words.filter(Boolean).join("\n");
}
