import { showValue } from "../formula/functions.ts";
import { isFormula } from "../formula/parseFormula.ts";

/** Not with leading zeros or more digits than a number holds: those are codes, and count as digits in a text. */
const isNumber = (text: string) => /^-?(0|[1-9]\d{0,14})(\.\d+)?$/.test(text);

function trailingDigits(text: string) {
  let start = text.length;
  while (/\d/.test(text[start - 1] ?? "")) start--;
  return start < text.length && !isFormula(text)
    ? { prefix: text.slice(0, start), count: BigInt(text.slice(start)), width: text.length - start }
    : undefined;
}

/**
 * Continues texts in both directions: gives the text at a position, where 0 is the first given one. Numbers, and
 * digits at the end of like texts, go on by their own step. In a mixed row each counts up by one in every round.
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
