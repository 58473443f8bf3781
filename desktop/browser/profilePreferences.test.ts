import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { setProfilePreferences } from "./profilePreferences.ts";

test.each([
  ["that is damaged", '{"zoom":', {}],
  [
    "in use, which keeps the rest",
    '{"zoom":2,"credentials_enable_service":true,"autofill":{"version":1}}',
    { zoom: 2, autofill: { version: 1 } },
  ],
])("offers are turned off in a profile %s", (_, stored, kept) => {
  const profile = mkdtempSync(join(tmpdir(), "tavo-profile-"));
  const path = join(profile, "Default", "Preferences");
  mkdirSync(join(profile, "Default"));
  writeFileSync(path, stored);
  setProfilePreferences(profile);
  const preferences = JSON.parse(readFileSync(path, "utf8"));
  rmSync(profile, { recursive: true, maxRetries: 5 });
  expect(preferences).toMatchObject({ credentials_enable_service: false, ...kept });
});
