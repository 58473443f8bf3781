import { Direction } from "@univerjs/core";
import { AutoFillRules } from "@univerjs/preset-sheets-core";
import { expect, test } from "vitest";
import { fillAsExcel } from "./fillAsExcel.ts";

fillAsExcel();
const { dateRule, numberRule } = AutoFillRules;
const next = ({ applyFunctions }: typeof dateRule, ...values: number[]) => {
  const data = values.map((v) => ({ v }));
  return applyFunctions?.SERIES?.({ data, index: [...data.keys()] }, 1, Direction.DOWN, {})[0]?.v;
};
const toDay = (date: string) => Date.parse(date) / 86_400_000 + 25_569;

test.each([
  ["2026-05-01", "2026-06-01", "2026-07-01"],
  ["2026-01-31", "2026-02-28", "2026-03-31"],
  ["2027-12-30", "2028-01-30", "2028-02-29"],
  ["2026-05-01", "2026-05-08", "2026-05-15"],
])("after %s and %s comes %s", (first, second, third) => {
  expect(next(dateRule, toDay(first), toDay(second))).toBe(toDay(third));
});

test("a price or rate that is dragged down is repeated, and a position counted on", () => {
  expect([[4.5], [0.05], [7], [4.5, 5]].map((values) => next(numberRule, ...values))).toEqual([
    4.5, 0.05, 8, 5.5,
  ]);
});
