/** English and German, with their short forms. */
const MONTHS = [
  /^jan/,
  /^feb/,
  /^m(ar|är)/,
  /^apr/,
  /^ma[iy]/,
  /^jun/,
  /^jul/,
  /^aug/,
  /^sep/,
  /^o[ck]t/,
  /^nov/,
  /^de[cz]/,
];
const MONTH =
  "(?<![a-zä])(?<month>jan(?:uary?)?|feb(?:ruary?)?|mar(?:ch)?|märz?|apr(?:il)?|ma[iy]|jun[ei]?|jul[iy]?|aug(?:ust)?|sept?(?:ember)?|o[ck]t(?:ober)?|nov(?:ember)?|de[cz](?:ember)?)";
const DAY = String.raw`(?<!\d)(?<day>\d\d?)(?:st|nd|rd|th|\.)?`;
const YEAR = String.raw`(?<year>\d{4})(?!\d)`;
const DATES = [
  /(?<![\d.])(?<year>\d{4})([-/.])(?<month>\d\d?)\2(?<day>\d\d?)(?!\d)/g,
  /(?<!\d)(?<year>\d{4}) ?年 ?(?<month>\d\d?) ?月(?: ?(?<day>\d\d?) ?日)?/g,
  /(?<![\d.])(?<day>\d\d?)([-/.])(?<month>\d\d?)\2(?<year>\d{4})(?!\d)/g,
  /(?<![\d.])(?<year>\d{4})-(?<month>\d\d)(?!\d)/g,
  new RegExp(String.raw`${DAY} ?${MONTH}\.?,? ${YEAR}`, "gi"),
  new RegExp(String.raw`${MONTH}\.? ${DAY},? ${YEAR}`, "gi"),
  new RegExp(String.raw`${MONTH}\.? ${YEAR}`, "gi"),
];
export const NUMBER = /(\d+(?:[.,]\d+)*)(?: ?([%％]|百万|千万|万|亿|million|mio|k(?![a-z])))?/gi;
const ZEROS: Record<string, number> = { 万: 4, 百万: 6, 千万: 7, 亿: 8, million: 6, mio: 6, k: 3 };

/** Takes the dates out of a text. Each is given as it is written, and as "2026-03-15" or "2026-03". */
export function takeDates(text: string, found: (written: string, dates: string[]) => void): string {
  let rest = text;
  for (const pattern of DATES) {
    rest = rest.replace(pattern, (written: string, ...more) => {
      const { year, month, day } = more.at(-1) as { year: string; month: string; day?: string };
      const monthNumber = Number(month) || MONTHS.findIndex((name) => name.test(month.toLowerCase())) + 1;
      const dates = [dateOf(year, monthNumber, day)];
      // "03/04/2026" is in April or in March.
      if (written.includes("/") && written.endsWith(year)) dates.push(dateOf(year, Number(day), month));
      const valid = dates.flatMap((date) => date ?? []);
      if (valid.length === 0) return written;
      found(written, valid);
      return " ";
    });
  }
  return rest;
}

export function datesIn(text: string): string[] {
  const all: string[] = [];
  takeDates(text, (_written, dates) => all.push(...dates));
  return all;
}

function dateOf(year: string, month: number, day?: string | number): string | undefined {
  if (month < 1 || month > 12 || Number(day ?? 1) < 1 || Number(day ?? 1) > 31) return undefined;
  return [year, month, ...(day === undefined ? [] : [day])]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");
}

/** What each number of a text may mean: "1,200" is 1200 here, and 1.2 there. */
export function* numbersIn(text: string): Generator<string> {
  for (const [, digits = "", unit = ""] of text.matchAll(NUMBER)) {
    const isShare = unit === "%" || unit === "％";
    for (const value of readingsOf(digits)) {
      // "3000K" is a colour of light as well.
      if (unit.toLowerCase() === "k") yield String(Number(value));
      if (isShare) yield `${Number(value)}%`;
      else yield String(Number(`${value}e${ZEROS[unit.toLowerCase()] ?? 0}`));
    }
  }
}

function readingsOf(digits: string): string[] {
  const readings: string[] = [];
  if (/^[1-9]\d{0,2}([.,])\d{3}(\1\d{3})*$/.test(digits)) readings.push(digits.replace(/[.,]/g, ""));
  const [, whole = "", fraction = ""] =
    /^(\d+|\d{1,3}(?:,\d{3})+(?=\.)|\d{1,3}(?:\.\d{3})+(?=,))(?:[.,](\d+))?$/.exec(digits) ?? [];
  if (whole) readings.push(`${whole.replace(/[.,]/g, "")}.${fraction}`);
  // A version, or figures in a row.
  return readings.length > 0 ? readings : digits.split(/[.,]/);
}
