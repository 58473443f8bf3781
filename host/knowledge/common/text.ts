const chinese = new Intl.Collator("zh-CN");

export function compareChinese(left: string, right: string): number {
  return chinese.compare(left, right);
}

export function collapseWhiteSpace(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** Never cuts a character in two, even if it consists of two code units, as emojis do. */
export function firstCharacters(text: string, count: number): string {
  return text.length <= count ? text : [...text.slice(0, count * 2)].slice(0, count).join("");
}

/** Cuts a text and marks the cut with "…". Without it, the "1,2" of "1,250" would be taken for the whole figure. */
export function shortened(text: string, count: number): string {
  return text.length <= count ? text : `${firstCharacters(text, count - 1)}…`;
}

export function distinct<Item>(items: Iterable<Item>): Item[] {
  return [...new Set(items)];
}

/**
 * Matches letters that are neither plain Latin nor Chinese: accented, Greek, Cyrillic, Arabic, Indic and Thai ones,
 * kana and Hangul.
 */
const OTHER_SCRIPTS = /[ß-\u1fff\u3040-\u30ff\uac00-\ud7af]/;

/**
 * The words of a text that have letters outside of English and Chinese, since customers' names come in all languages.
 * `text` must be in lower case.
 */
export function wordsOfOtherScripts(text: string): string[] {
  if (!OTHER_SCRIPTS.test(text)) return [];
  const words = text.match(/[[\p{L}\p{M}\p{N}]--[\u3400-\u9fff]]{2,}/gv) ?? [];
  return words.filter((word) => OTHER_SCRIPTS.test(word));
}

export function withSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}

/** The present time in a form that a file name may contain. */
export function timeStamp(time = new Date()): string {
  return time.toISOString().replace(/[:.]/g, "-");
}

export function calendarDate(time = new Date()): string {
  return time.toISOString().slice(0, 10);
}
