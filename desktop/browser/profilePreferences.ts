import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecord } from "../../shared/isRecord.ts";
import { recordOf } from "../../shared/looseValues.ts";

/** Turns off what no switch does, only the profile's settings. They can be changed while no browser runs on it. */
export function setProfilePreferences(profile: string): void {
  const path = join(profile, "Default", "Preferences");
  const stored = readPreferences(path);
  const autofill = recordOf(stored.autofill);
  const text = JSON.stringify({
    ...stored,
    // The offer to keep passwords, addresses and cards covers our window, and what it kept would be out of our reach.
    credentials_enable_service: false,
    autofill: { ...autofill, profile_enabled: false, credit_card_enabled: false },
    // "Never". What a page has the browser fetch in advance passes its policy and every interception of ours.
    net: { ...(isRecord(stored.net) && stored.net), network_prediction_options: 2 },
  });
  if (text === JSON.stringify(stored)) return;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode: 0o600 });
}

/** The browser, too, begins anew where the file is missing or damaged. */
function readPreferences(path: string): Record<string, unknown> {
  try {
    const preferences = JSON.parse(readFileSync(path, "utf8"));
    return recordOf(preferences);
  } catch {
    return {};
  }
}
