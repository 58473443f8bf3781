import { expect, test } from "vitest";
import { isUserFacingDeliverablePath, normalizeFileEffects } from "./fileEffects.ts";

test.each([
  ["report.PDF?x=1", true],
  [" C:\\out\\A.docx ", true],
  ["page.html#top", true],
  ["Offer #3.pdf", true],
  ["archive.tar.gz", false],
  ["name.", false],
  ["folder.pdf/file", false],
  ["script.py", false],
])("%j is a file for the user: %s", (path, expected) => {
  expect(isUserFacingDeliverablePath(path)).toBe(expected);
});

test("keeps the first effect of each file and demotes working files", () => {
  const written = { operation: "write", role: "deliverable", source: "declared" } as const;
  const effects = ["C:\\out\\A.docx", "c:/out/a.docx", " ", "run.log"].map((path) => ({ ...written, path }));

  expect(normalizeFileEffects(effects)).toEqual([
    { ...written, path: "C:/out/A.docx" },
    { ...written, path: "run.log", role: "intermediate" },
  ]);
});
