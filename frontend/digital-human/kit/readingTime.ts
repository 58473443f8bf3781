const SHORTEST_MS = 1500;
const MS_PER_CHINESE_CHARACTER = 200;
const MS_PER_LETTER = 60;

/** How long a line that nobody can hear stays on the screen. */
export function readingTime(text: string): number {
  const chinese = text.match(/\p{Script=Han}/gu)?.length ?? 0;
  return Math.max(SHORTEST_MS, chinese * MS_PER_CHINESE_CHARACTER + (text.length - chinese) * MS_PER_LETTER);
}
