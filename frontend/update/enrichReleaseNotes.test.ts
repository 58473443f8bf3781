/*
 * Checks when `enrichReleaseNotes` swaps notes for the text of the linked release page, with a
 * function in place of the network.
 */
import { expect, test } from "vitest";
import { enrichReleaseNotes } from "./enrichReleaseNotes.ts";

const url = "https://github.com/acme/app/releases/tag/v2.0.0";
/**
 * At 31 characters, this beats an empty remainder by more than the 10 that a replacement needs;
 * "Fixes", with 5, does not.
 */
const full = "Quotations keep their currency.";

test.each<[string, string, string | Error, { notes?: string; url: string }]>([
  ["a bare link is replaced", `See ${url}`, ` ${full} `, { notes: full, url }],
  ["a link in brackets ends before them", `(${url})`, full, { notes: full, url }],
  ["notes of their own stay", `Many fixes for customer lists. ${url}`, full + full, { url }],
  ["a release that says no more changes nothing", `See ${url}`, "Fixes", { url }],
  ["nor does a service that fails", url, new Error("offline"), { url }],
  [
    "another host's link is none",
    "See https://github.com.evil.example/a/b/releases/tag/v1",
    full,
    { url: "" },
  ],
])("%s", async (_, notes, body, expected) => {
  const enriched = await enrichReleaseNotes(notes, async (asked) => {
    if (body instanceof Error) throw body;
    // Another address gets no body, so a wrongly built one would leave the notes unreplaced and
    // fail the first two rows.
    return asked === "https://api.github.com/repos/acme/app/releases/tags/v2.0.0" ? { body } : {};
  });
  // Where a row expects no `notes`, the original ones must come back.
  expect(enriched).toEqual({ notes, ...expected });
});
