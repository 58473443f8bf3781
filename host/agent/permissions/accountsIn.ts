const SPACED_IBAN = /\b[A-Z]{2}\d\d(?: [A-Z\d]{4}){3}(?: \d{1,4}\b)*/g;
const IBAN = /\b[A-Z]{2}\d\d[A-Z\d]{11,30}\b/g;
const ACCOUNT = String.raw`(?:\b(?:account|acct|a/c|iban|konto|cuenta|compte)|[账帐][号户]|卡号)`;
/** Parcels are sent on such an account, and money to none. */
const CARRIER = String.raw`(?:\b(?:DHL|FedEx|UPS|TNT)(?: express)?|顺丰|月结)[ -]?`;
/** The bank, its country and the currency can stand there: "A/C No. (USD): ", "account with HSBC Hong Kong ". */
const BETWEEN = String.raw`(?:(?!${CARRIER}|(?:order|phone|mobile|tel|call)\b|电话|手机|座机|致电|拨打|打 ?(?:0|1[3-9]))(?:[^\w+]|\b[a-z]{1,6}\b)){0,12}`;
/** Orders and parcels have such numbers as well, without these words before them. */
const NAMED = new RegExp(
  String.raw`(?<!${CARRIER}(?:${ACCOUNT}\W{1,9})?)(?:${ACCOUNT}(?:nummer|nr)?|[打汇付转]到)${BETWEEN}((?<![a-z]-)(?!\d{4}-\d\d-\d\d)(?:[A-Z]{2})?\d(?:[ -]?\d){7,})`,
  "gi",
);

/** The bank accounts that a letter or message names. */
export function accountsIn(text: string): string[] {
  const ibans = [...(text.match(SPACED_IBAN) ?? []), ...(text.match(IBAN) ?? []).filter(isIban)];
  const others = [...text.matchAll(NAMED)].flatMap(([, number = ""]) => number);
  return [...new Set([...ibans, ...others])];
}

function isIban(text: string): boolean {
  const digits = [...text.slice(4), ...text.slice(0, 4)].map((sign) => Number.parseInt(sign, 36));
  return BigInt(digits.join("")) % 97n === 1n;
}
