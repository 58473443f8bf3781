const CURRENCY = String.raw`(?:[A-Z]{0,3}\p{Sc}|USD|EUR|GBP|CNY|RMB|HKD|TWD|JPY|KRW|INR|AUD|CAD|CHF|SGD|AED|RUB|BRL|元|円)`;
const SIGN = "[-+−]?";
const AMOUNT = new RegExp(
  `^\\(? ?${SIGN} ?${CURRENCY}? ?${SIGN} ?([\\d.,][\\d.,'’ ]*)${SIGN} ?(?:${CURRENCY}|%)? ?\\)?$`,
  "u",
);
/** In India the groups before the last three digits have two. */
const WITH_POINT = /^(?:[1-9]\d{0,2}(?:(?:,\d{2,3})*,\d{3}|(?:[ '’]\d{3})+)|\d*)(?:\.\d*)?$/;
const WITH_COMMA = /^(?:[1-9]\d{0,2}(?:[. '’]\d{3})+|\d+)(?:,\d+)?$/;
const LONGEST = 40;

/** Whether digits are a name and no amount: as a number they would lose their zeros, or the last of them. */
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
