/*
 * Tests `findImportFaults` on tiny sources held in memory. The table pairs one file and its import
 * with a part of the expected message, or with undefined where the import is allowed. The last
 * test covers circles.
 */
import { expect, test } from "vitest";
import { halves } from "./floors.mjs";
import { findImportFaults } from "./importRules.mjs";

/**
 * Keeps the real floors but replaces the features' uses with one invented pair, so the cases don't
 * depend on which real features may use each other: `post` may import `people`, not the reverse.
 */
const floors = {
  frontend: { ...halves.frontend, uses: { post: ["people"] } },
  host: { ...halves.host, uses: { post: ["people"] } },
};

test.each([
  ["frontend/chat/a.ts", 'import { b } from "../post/b.ts";', "the core never imports a feature"],
  ["frontend/chat/a.ts", 'const b = () => import("../post/b.tsx");', "the core never imports a feature"],
  ["frontend/shell/a.ts", 'import {\n  b,\n  c,\n} from "../run/b.ts";', "imports run downwards only"],
  ["frontend/people/a.ts", 'import "../post/b.ts";', "people has no post"],
  ["frontend/post/a.ts", 'import { b } from "../people/b.ts";', undefined],
  ["frontend/post/a.ts", 'import { b } from "../chat/b.ts";', undefined],
  ["host/models/a.ts", 'import type { B } from "../app/b.ts";', "host/app only assembles"],
  ["host/models/a.ts", 'export { b } from "../conversations/b.ts";', "imports run downwards only"],
  ["host/post/a.ts", 'import { b } from "../people/b.ts";', "only their types"],
  ["host/post/a.ts", 'import type { B } from "../people/b.ts";', undefined],
])("%s with %j: %s", (file, text, rule) => {
  // Compares the whole list, so an additional fault fails the case too.
  expect(findImportFaults(floors, new Map([[file, text]]))).toEqual(
    rule ? [expect.stringContaining(rule)] : [],
  );
});

test("a circle is named, among files and among features", () => {
  const sources = new Map([
    ["shared/a.ts", 'import { b } from "./b.ts";'],
    ["shared/b.ts", 'import type { A } from "./a.ts";'],
  ]);
  // `shared` has no entry in the halves, so its files can only yield a circle. The type import
  // counts towards it as well.
  expect(findImportFaults({ host: { ...halves.host, uses: { x: ["y"], y: ["x"] } } }, sources)).toEqual([
    "imports form no circle: shared/a.ts -> shared/b.ts -> shared/a.ts",
    "the features of host form no circle: x -> y -> x",
  ]);
});
