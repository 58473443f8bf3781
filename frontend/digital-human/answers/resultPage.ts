const HTML_BLOCK = /```html\b([\s\S]*?)```/i;
const UNFINISHED_PAGE = /```html\b(?:(?!```)[\s\S])*$/i;

/** The HTML page that an answer contains; undefined if the answer is only text. */
export function pageIn(answer: string): string | undefined {
  return HTML_BLOCK.exec(answer)?.[1]?.trim() || undefined;
}

/** Removes the code of a page from an answer that was cut off in the middle of the page. */
export function withoutUnfinishedPage(answer: string): string {
  return answer.replace(UNFINISHED_PAGE, "").trim();
}

/** The readable words of an answer. If it contains a page, these are the texts on the page, without its code. */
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
