import { showValue } from "../formula/functions.ts";
import { isFormula } from "../formula/parseFormula.ts";

/**
 * Texts with leading zeros or more than 15 digits are codes, such as article numbers. They are continued as texts,
 * because a number would lose some of their digits.
 */
const isNumber = (text: string) => /^-?(0|[1-9]\d{0,14})(\.\d+)?$/.test(text);

function trailingDigits(text: string) {
  let start = text.length;
  while (/\d/.test(text[start - 1] ?? "")) start--;
  return start < text.length && !isFormula(text)
    ? { prefix: text.slice(0, start), count: BigInt(text.slice(start)), width: text.length - start }
    : undefined;
}

/**
 * Continues a series when the user drags the fill handle. The returned function gives the text for a position, where 0
 * is the first given text and negative positions lie before it. Numbers, and texts that differ only in the digits at
 * their end, continue in equal steps. Other texts repeat in turn, and digits at their end count up by one each time.
 */
export function seriesOf(texts: string[]): (position: number) => string {
  const last = texts.length - 1;
  if (texts.every(isNumber)) {
    const [first, final] = [Number(texts[0]), Number(texts[last])];
    const step = last > 0 ? (final - first) / last : 1;
    const decimals = Math.max(...[texts[0], texts[last]].map((text) => text?.split(".")[1]?.length ?? 0));
    return (position) => showValue(Number((first + step * position).toFixed(Math.min(decimals + 8, 100))));
  }
  const parts = texts.map(trailingDigits);
  const [first, final] = [parts[0], parts[last]];
  if (first && final && parts.every((part) => part?.prefix === first.prefix)) {
    const step = last > 0 ? (final.count - first.count) / BigInt(last) : 1n;
    return (position) => {
      const [from, steps] = position > last ? [final, position - last] : [first, position];
      const count = from.count + step * BigInt(steps);
      return from.prefix + String(count < 0n ? -count : count).padStart(from.width, "0");
    };
  }
  const singles = last > 0 ? texts.map((text) => seriesOf([text])) : [() => texts[0] ?? ""];
  return (position) => {
    const round = Math.floor(position / texts.length);
    return singles[position - round * texts.length]?.(round) ?? "";
  };
}
