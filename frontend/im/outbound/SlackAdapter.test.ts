/*
 * Checks through formatOutbound that the conversion to Slack's format keeps a link address with
 * brackets whole, escapes a `>` before a word, and turns `<br>` into a space.
 */
import { expect, test } from "vitest";
import { SlackAdapter } from "./SlackAdapter.ts";

test.each([
  // The address of a link may have brackets.
  [
    "See [catalogue](https://lamps.example/catalogue(1).pdf).",
    "See <https://lamps.example/catalogue(1).pdf|catalogue>.",
  ],
  [">Am 3. Mai schrieb Hal:", "&gt;Am 3. Mai schrieb Hal:"],
  ["| Weg 1<br>53111 Bonn | |", "| Weg 1 53111 Bonn | |"],
])("%s", (content, text) => {
  expect(new SlackAdapter().formatOutbound({ content })).toMatchObject({ blocks: [{ text: { text } }] });
});
