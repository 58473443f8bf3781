/**
 * A text counts as part of another one if at least this share of its pairs of neighbouring characters also occurs
 * there.
 */
const MOSTLY = 0.7;

/** Whether most of a text is contained in another one. Speech recognition may have mistaken single words. */
export function isPartOf(text: string, said: string): boolean {
  const heard = charactersOf(text);
  const whole = charactersOf(said);
  if (heard.length < 2) return heard !== "" && whole.includes(heard);
  const pairs = Array.from({ length: heard.length - 1 }, (_, at) => heard.slice(at, at + 2));
  return pairs.filter((pair) => whole.includes(pair)).length >= MOSTLY * pairs.length;
}

function charactersOf(text: string): string {
  return text.toLowerCase().replace(/[\s\p{P}]+/gu, "");
}
