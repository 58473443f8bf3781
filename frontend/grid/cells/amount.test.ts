/*
 * Checks `readAmount` against a table of texts, with NaN for those that are no amount.
 */
import { expect, test } from "vitest";
import { readAmount } from "./amount.ts";

test.each([
  ["1800", 1800],
  ["1,250.00", 1250],
  ["1.250,00 €", 1250],
  ["1\u00a0250,50", 1250.5],
  ["CHF 1'250.50", 1250.5],
  ["₹12,50,000", 1_250_000],
  ["1.250.000", 1_250_000],
  ["0,250", 0.25],
  ["($ 60.00)", -60],
  ["-US$5", -5],
  ["1.250,00-", -1250],
  ["13 %", 0.13],
  ["1,2,3", Number.NaN],
  ["8481.80.90", Number.NaN],
  ["2026-03-05", Number.NaN],
  ["PO 100", Number.NaN],
  ["5 pcs", Number.NaN],
])("%j comes to %d", (text, amount) => {
  // `toBe` compares with `Object.is`, so an expected NaN matches a NaN result.
  expect(readAmount(text)).toBe(amount);
});
