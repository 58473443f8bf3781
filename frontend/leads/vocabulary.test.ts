/*
 * Pins down how the place of a company is put together: which field wins, what gets capitals, and
 * when a repeated name is left out.
 */
import { expect, test } from "vitest";
import { formatCompanyLocation } from "./vocabulary.ts";

// The second row has no city, so the searched region stands in. In the third row the city wins
// over it.
test.each([
  [{ address: "500 Main St, Austin, tx 78701" }, "US · Austin", "TX"],
  [{ countryCode: "cn", lastSearchRegion: "Shanghai" }, "CN · Shanghai", undefined],
  [{ countryCode: "de", city: "Köln", province: "NRW", lastSearchRegion: "Bayern" }, "DE · Köln", "NRW"],
  [{ countryCode: "US", city: "us" }, "US", undefined],
])("the place of %j is shown as %s", (known, primary, secondary) => {
  // Each case names only the fields it is about, and the rest are null.
  const nothing = { address: null, countryCode: null, city: null, province: null, lastSearchRegion: null };
  expect(formatCompanyLocation({ ...nothing, ...known })).toEqual({ primary, secondary });
});
