const chinese = new Intl.Collator("zh-CN");

export function compareChinese(left: string, right: string): number {
  return chinese.compare(left, right);
}

export function collapseWhiteSpace(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** Never cuts a character in two. */
export function firstCharacters(text: string, count: number): string {
  return text.length <= count ? text : [...text.slice(0, count * 2)].slice(0, count).join("");
}

/** Tells what has been cut: "1,2" may be the beginning of "1,250". */
export function shortened(text: string, count: number): string {
  return text.length <= count ? text : `${firstCharacters(text, count - 1)}…`;
}

export function distinct<Item>(items: Iterable<Item>): Item[] {
  return [...new Set(items)];
}

/** Accented, Greek, Cyrillic, Arabic, Indic and Thai letters; kana; Hangul. */
const OTHER_SCRIPTS = /[ß-\u1fff\u3040-\u30ff\uac00-\ud7af]/;

/** Customers' names are not only English and Chinese. The text is in lower case. */
export function wordsOfOtherScripts(text: string): string[] {
  if (!OTHER_SCRIPTS.test(text)) return [];
  const words = text.match(/[[\p{L}\p{M}\p{N}]--[\u3400-\u9fff]]{2,}/gv) ?? [];
  return words.filter((word) => OTHER_SCRIPTS.test(word));
}

export function withSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}

/** The present time, fit for a file's name. */
export function timeStamp(time = new Date()): string {
  return time.toISOString().replace(/[:.]/g, "-");
}

export function calendarDate(time = new Date()): string {
  return time.toISOString().slice(0, 10);
}
