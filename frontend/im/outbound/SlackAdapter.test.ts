import { expect, test } from "vitest";
import { SlackAdapter } from "./SlackAdapter.ts";

test("a link whose address has brackets leads where it should", () => {
  const content = "See [catalogue](https://lamps.example/catalogue(1).pdf).";
  expect(JSON.stringify(new SlackAdapter().formatOutbound({ content }))).toContain(
    "See <https://lamps.example/catalogue(1).pdf|catalogue>.",
  );
});
