import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecord } from "../../shared/isRecord.ts";

/**
 * A browser offers to keep what is typed into a page: passwords, addresses, cards. The offer covers our window,
 * and a key that it kept would lie in its profile, out of our reach. No switch turns that off, only the
 * profile's settings do; they can be changed while no browser runs on it.
 */
export function turnOffFormOffers(profile: string): void {
  const path = join(profile, "Default", "Preferences");
  const stored = readPreferences(path);
  const autofill = isRecord(stored.autofill) ? stored.autofill : {};
  const text = JSON.stringify({
    ...stored,
    credentials_enable_service: false,
    autofill: { ...autofill, profile_enabled: false, credit_card_enabled: false },
  });
  if (text === JSON.stringify(stored)) return;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode: 0o600 });
}

/** The browser, too, begins anew where the file is missing or damaged. */
function readPreferences(path: string): Record<string, unknown> {
  try {
    const preferences = JSON.parse(readFileSync(path, "utf8"));
    return isRecord(preferences) ? preferences : {};
  } catch {
    return {};
  }
}
