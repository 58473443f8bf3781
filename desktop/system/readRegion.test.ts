import { expect, test } from "vitest";
import { fromAppleLocale } from "./readRegion.ts";

test.each([
  ["de_DE", "de-DE"],
  ["zh-Hans_CN", "zh-Hans-CN"],
  ["de_CH@currency=EUR", "de-CH"],
  // English with Germany's numbers.
  ["en_US@rg=dezzzz", "en-DE"],
])("%s is the region %s", (name, region) => {
  expect(fromAppleLocale(name)).toBe(region);
});
