import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecord } from "../../shared/isRecord.ts";
import { recordOf } from "../../shared/looseValues.ts";

/**
 * Switches off browser features for which there is no command-line switch, only a setting in the profile. Must be
 * called while no browser uses the profile.
 */
export function setProfilePreferences(profile: string): void {
  const path = join(profile, "Default", "Preferences");
  const stored = readPreferences(path);
  const autofill = recordOf(stored.autofill);
  const text = JSON.stringify({
    ...stored,
    // The browser's offer to save passwords, addresses and cards would cover our window, and the user could not get at
    // what it has saved.
    credentials_enable_service: false,
    autofill: { ...autofill, profile_enabled: false, credit_card_enabled: false },
    // 2 means "never". What a page tells the browser to load in advance bypasses its content security policy and the
    // host's filtering of requests.
    net: { ...(isRecord(stored.net) && stored.net), network_prediction_options: 2 },
  });
  if (text === JSON.stringify(stored)) return;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode: 0o600 });
}

/** If the file is missing or damaged, the browser starts with new settings, and so does this. */
function readPreferences(path: string): Record<string, unknown> {
  try {
    const preferences = JSON.parse(readFileSync(path, "utf8"));
    return recordOf(preferences);
  } catch {
    return {};
  }
}
