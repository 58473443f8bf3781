/*
 * Checks `isEcho` against two lines whose times come from a clock moved by hand.
 */
import { expect, test } from "vitest";
import { SoundedLines } from "./SoundedLines.ts";

const OFFER = "第一个是写信，第二个是报价，您选第几个？";
const PROMISE = "好的，我来处理，请稍等一下。";

// `OFFER` can be heard from second 0 to 5, `PROMISE` from second 6 on.
test.each([
  ["the whole line", "第一个是写信第二个是报价您选第几个", 0.3, 5.2, true],
  ["a part of it, not well understood", "第二个是报价您选几个", 2, 5.1, true],
  ["two lines in a row", "您选第几个好的我来处理请稍等一下", 3.5, 9, true],
  ["its own words in a line that still sounds", "请稍等一下", 7, 8, true],
  ["an answer in the words of the question, as it ends", "第二个", 4.6, 5.2, false],
  ["an interruption in the words of an earlier line", "第二个", 7, 8, false],
  ["something else while it speaks", "帮我找德国客户", 1, 3, false],
])("knows %s", (_, text, from, to, isEcho) => {
  let now = 0;
  const lines = new SoundedLines(() => now);
  const end = lines.begin(OFFER);
  now = 5000;
  // Takes the last 300 ms off, so `OFFER` counts until 4700. The answer from 4600 to 5200 then
  // overlaps it for 100 of 600 ms, less than the half that an echo needs.
  end();
  now = 6000;
  lines.begin(PROMISE);
  expect(lines.isEcho(text, { from: from * 1000, to: to * 1000 })).toBe(isEcho);
});
