import type { Message } from "../../../runtime/models/types.ts";
import { textsIn } from "./textsIn.ts";

/** It begins at no other digit of a long row, and so takes no time there. */
const AMOUNT = String.raw`(?<!\d)\d+(?:[.,]\d+){0,9}`;
const CURRENCY = String.raw`(?:\p{Sc}|USD|EUR|GBP|CNY|RMB|[美欧]?元)`;
const MEASURE = String.raw`\s?(?:[ckm]?[gm]|x)\b`;
/** Many leave out the currency, and then write the cents. A discount is one as well. */
const PRICE = new RegExp(
  String.raw`${AMOUNT}\s?[%折]|(?<=${CURRENCY}\s?)${AMOUNT}|${AMOUNT}(?=\s?${CURRENCY})|(?<!\d)\d+(?:[.,]\d{3}){0,9}[.,]\d\d(?![.,]?\d|${MEASURE})`,
  "giu",
);

export const pricesIn = (text: string): string[] => [...new Set(text.match(PRICE))];

/** As others write it, too: "7.10" is "7,10" in a German letter and "7.1" in a workbook. */
export function hasPrice(text: string, price: string): boolean {
  const [, whole = "", cents = "", unit = ""] = /^(.*?)(?:[.,](\d\d?))?\s?([%折])?$/.exec(price) ?? [];
  const digits = [...whole.replace(/\D/g, "")].join("[.,]?");
  // There is a 3 in the row "LED,3,40", but none in "3,40 €" or "3,000 pcs".
  const end = `(?:[.,]00?|(?<=,${digits})|(?!,\\d))`;
  const rest = Number(cents) > 0 ? `[.,]${cents.replace(/0$/, "")}0?` : end;
  return new RegExp(String.raw`(?<!\d\.?)${digits}${rest}(?!\.?\d)${unit && `\\s?${unit}`}`).test(text);
}

/** The amounts that the run has met on websites before anybody else has named them: buyers write there what they would pay. */
export function pricesOfSites(text: string, messages: readonly Message[]): string[] {
  const isOfSite = (one: Message) => one.role === "toolResult" && one.hears === "site";
  const isOfSiteOrModel = (one: Message) => one.role === "assistant" || isOfSite(one);
  return pricesIn(text).filter((price) => {
    // Terms of payment are shares as well.
    if (/[%折]$/.test(price)) return false;
    const naming = messages.filter(({ content }) => hasPrice(textsIn(content), price));
    return naming[0]?.role !== "assistant" && naming.some(isOfSite) && naming.every(isOfSiteOrModel);
  });
}
