import { expect, test } from "vitest";
import { splitText } from "./splitText.ts";

const rules = {
  limit: 20,
  sizeOf: (text: string) => text.length,
  mode: "newline" as const,
  mark: { text: "\n…", room: 2 },
};
const bytes = { sizeOf: (text: string) => Buffer.byteLength(text) };

test.each([
  ["what fits stays whole", "a".repeat(20), {}, ["a".repeat(20)]],
  ["nothing is one piece too", "", {}, [""]],
  ["lines stay together", "first line\nsecond line\nthird", {}, ["first line", "second line\nthird"]],
  [
    "a long line is cut by itself",
    `short\n${"b".repeat(40)}\nend`,
    {},
    ["short", `${"b".repeat(18)}\n…`, `${"b".repeat(18)}\n…`, "bbbb", "end"],
  ],
  [
    "its end can take the lines after it",
    `short\n${"b".repeat(40)}\nend`,
    { joinsRest: true },
    ["short", `${"b".repeat(18)}\n…`, `${"b".repeat(18)}\n…`, "bbbb\nend"],
  ],
  [
    "no character is cut in half",
    "价格👩‍💻👍🏽好".repeat(2),
    { ...bytes, limit: 24 },
    ["价格👩‍💻\n…", "👍🏽好价格\n…", "👩‍💻👍🏽好"],
  ],
])("%s", (_, text, changes, pieces) => {
  expect(splitText(text, { ...rules, ...changes })).toEqual(pieces);
});
