/*
 * Checks which Chinese and English utterances count as choosing an option and which as declining
 * them all, including near misses such as "十二", which must give undefined.
 */
import { expect, test } from "vitest";
import { extractChoiceNumber, isCloseChoiceUtterance } from "./choices.ts";

test.each([
  ["2", 2],
  ["第二个", 2],
  ["第二个，2", 2],
  ["我选三吧。", 3],
  ["the second one, please", 2],
  ["Option 3", 3],
  ["0", undefined],
  ["十二", undefined],
  ["第三个或者第二个", undefined],
  ["等一下", undefined],
  ["帮我写一封开发信", undefined],
  ["Find two importers", undefined],
])("%j chooses %j", (text, number) => {
  expect(extractChoiceNumber(text)).toBe(number);
});

test("refusing ends the choice, another request does not", () => {
  // Each filter keeps the sentences that are judged wrongly, so a failure lists them.
  expect(["都不选", "算了吧", "No, thanks."].filter((text) => !isCloseChoiceUtterance(text))).toEqual([]);
  expect(["取消上周的报价单", "close the order with Nordstern"].filter(isCloseChoiceUtterance)).toEqual([]);
});
