import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Edition, readBuild } from "../build.ts";
import { initializeProductEdition } from "./editionMarker.ts";

let folder: string;
let marker: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tavo-edition-"));
  marker = join(folder, "data", "product-edition.json");
});
afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

/** Starts a build of this edition; without one, the sources. */
function start(edition?: Edition): string {
  writeFileSync(join(folder, "package.json"), '{"version":"1.2.3"}');
  rmSync(join(folder, "build.json"), { force: true });
  if (edition) writeFileSync(join(folder, "build.json"), JSON.stringify({ edition }));
  return initializeProductEdition(readBuild(folder), join(folder, "data")).edition;
}

test("the edition installed first stays when the other one is installed over it", () => {
  expect(start("domestic_trade")).toBe("domestic_trade");
  expect(start("foreign_trade")).toBe("domestic_trade");
  // A run from the sources neither reads nor writes the marker.
  expect(start()).toBe("foreign_trade");
  rmSync(marker);
  expect([start(), existsSync(marker)]).toEqual(["foreign_trade", false]);
});

test.each(["{", '{"version":9,"edition":"domestic_trade"}', '{"version":1,"edition":"other"}'])(
  "the marker %s counts as none",
  (text) => {
    mkdirSync(join(folder, "data"));
    writeFileSync(marker, text);
    expect(start("foreign_trade")).toBe("foreign_trade");
    expect(JSON.parse(readFileSync(marker, "utf8"))).toMatchObject({ edition: "foreign_trade" });
  },
);
