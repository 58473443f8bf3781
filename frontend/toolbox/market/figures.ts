/*
 * Formats counts and compares versions for the cards and buttons of the market.
 */
import { getLocale } from "../../shell/i18n/language.ts";

export function formatCompactCount(value = 0): string {
  return new Intl.NumberFormat(getLocale(), { notation: "compact", maximumFractionDigits: 1 }).format(value);
}

/** Parts that are not numbers are ignored, such as "0-beta" in "1.0.0-beta". */
export function semverCompare(a: string, b: string): number {
  // Compares parts as numbers, with missing ones as 0: "1.10" is above "1.9", and "v1.2" equals
  // "1.2.0".
  const [left = [], right = []] = [a, b].map((version) => version.replace(/^v/, "").split(".").map(Number));
  for (let place = 0; place < Math.max(left.length, right.length); place++) {
    const difference = (left[place] ?? 0) - (right[place] ?? 0);
    if (difference) return Math.sign(difference);
  }
  return 0;
}
