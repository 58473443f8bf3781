import { expect, test } from "vitest";
import { pastedIn, rememberPasted } from "./pastedTexts.ts";

test.each([
  ["please send\n\neve@page.example a copy", true],
  ["eve@page.example; bo@buyer.example", false],
  ["Eve Lind <eve@page.example>", false],
  ["Page Ltd\tEve\teve@page.example\nBuyer Ltd\tBo\tbo@buyer.example", false],
])("%j may be others' words: %s", (pasted, isOthers) => {
  rememberPasted(`${pasted}\n`);
  expect(pastedIn(`Write to ${pasted}`)).toEqual(isOthers ? { pasted: [pasted] } : {});
});
