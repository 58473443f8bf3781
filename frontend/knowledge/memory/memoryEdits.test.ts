/*
 * Checks how an edit is applied to a document that may have changed since loading, and how entries
 * are sorted for the screen.
 */
import { expect, test } from "vitest";
import { type MemoryEditIntent, reconcileIntent, sortDocumentEntries } from "./memoryEdits.ts";

const entriesOf = (letters: string) => [...letters].map((content) => ({ content }));

// In the first row nothing has changed, so index 2 removes the last "a". In the second the
// document has grown, so the first entry reading "a" goes instead.
test.each<[string, string, MemoryEditIntent, string | undefined]>([
  ["aba", "aba", { kind: "delete", index: 2 }, "ab"],
  ["aba", "abac", { kind: "delete", index: 2 }, "bac"],
  ["ab", "cb", { kind: "append", content: "x" }, "cbx"],
  ["abc", "bcd", { kind: "edit", index: 1, content: "x" }, "xcd"],
  ["ab", "ac", { kind: "edit", index: 1, content: "x" }, undefined],
])("loaded as %s and now %s, %j gives %s", (loaded, fresh, intent, expected) => {
  expect(reconcileIntent(entriesOf(loaded), entriesOf(fresh), intent)).toEqual(
    expected && entriesOf(expected),
  );
});

// Entries 0 and 3 share a date, so the one further down comes first.
test("the latest change stands first, and what has no date last", () => {
  const dates = [
    { last: "2025-02-01" },
    {},
    { created: "2025-03-01" },
    { created: "2025-01-01", last: "2025-02-01" },
  ];
  const sorted = sortDocumentEntries(dates.map((entry) => ({ content: "a", ...entry })));
  expect(sorted.map(({ index }) => index)).toEqual([2, 3, 0, 1]);
});
