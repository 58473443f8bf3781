import { expect, test } from "vitest";
import { formatText } from "../cells/formats.ts";
import { layOutLines } from "./textLines.ts";

test.each([
  ["1234.5", "number", "1,234.50"],
  ["-1234.5", "number_plain", "-1234.50"],
  ["1.005", "rmb", "￥1.01"],
  ["0.1012", "percent", "10.12%"],
  ["abc", "number", "abc"],
  ["abc", "usd", "$abc"],
  ["", "usd", ""],
  ["", "percent", ""],
] as const)("%j as %s shows %j", (text, format, shown) => {
  expect(formatText(text, format)).toBe(shown);
});

test.each([
  ["abcdefgh", false, ["abcdefgh"]],
  ["abcdefghi\nab", false, ["abcde...", "ab"]],
  ["abcd😀efgh", false, ["abcd..."]],
  ["abcdefghijklmnopq", true, ["abcdefgh", "ijklmnop", "q"]],
])("%j in a cell for eight characters, wrapping %s", (text, wrap, lines) => {
  expect(layOutLines(text, 80, wrap, 10, (part) => part.length * 10)).toEqual(lines);
});

test.each([false, true])(
  "of 32,000 characters hardly more are measured than are shown, wrapping %s",
  (wrap) => {
    let measured = 0;
    const lines = layOutLines("x".repeat(32_000), 80, wrap, 2, (part) => {
      measured += part.length;
      return part.length * 10;
    });
    expect(lines).toHaveLength(wrap ? 2 : 1);
    expect(measured).toBeLessThan(300);
  },
);
