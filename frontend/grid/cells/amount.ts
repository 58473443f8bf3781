const CURRENCY = String.raw`(?:[A-Z]{0,3}\p{Sc}|USD|EUR|GBP|CNY|RMB|HKD|TWD|JPY|KRW|INR|AUD|CAD|CHF|SGD|AED|RUB|BRL|元|円)`;
const SIGN = "[-+−]?";
const AMOUNT = new RegExp(
  `^\\(? ?${SIGN} ?${CURRENCY}? ?${SIGN} ?([\\d.,][\\d.,'’ ]*)${SIGN} ?(?:${CURRENCY}|%)? ?\\)?$`,
  "u",
);
/** Allows groups of two digits before the last three, as India writes them: 12,34,567. */
const WITH_POINT = /^(?:[1-9]\d{0,2}(?:(?:,\d{2,3})*,\d{3}|(?:[ '’]\d{3})+)|\d*)(?:\.\d*)?$/;
const WITH_COMMA = /^(?:[1-9]\d{0,2}(?:[. '’]\d{3})+|\d+)(?:,\d+)?$/;
const LONGEST = 40;

/**
 * Whether the digits are a code, such as an article number, and no amount. As a number it would lose its leading zeros,
 * or its last digits if there are more than 15.
 */
export const isNumberName = (text: string) => /^(0\d|\d{16})\d*$/.test(text);

/**
 * The number that a text stands for, as people write amounts: "1,250.00", "1.250,00 €", "($60)", "13%". NaN for any
 * other text. Where only the language could tell, as in "1.250" and "1,250", it is read as in English.
 */
export function readAmount(text: string): number {
  const plain = Number(text);
  if (Number.isFinite(plain)) return plain;
  if (text.length > LONGEST || !/\d/.test(text)) return Number.NaN;
  const digits = AMOUNT.exec(text.replace(/\s+/g, " "))?.[1]?.trim();
  if (!digits) return Number.NaN;
  let size = Number.NaN;
  if (WITH_POINT.test(digits)) size = Number(digits.replace(/[^\d.]/g, ""));
  else if (WITH_COMMA.test(digits)) size = Number(digits.replace(/[^\d,]/g, "").replace(",", "."));
  const whole = text.includes("%") ? size / 100 : size;
  return /[-−(]/.test(text) ? -whole : whole;
}
