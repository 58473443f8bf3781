import { settingsPersistence } from "../../settings/settingsPersistence.ts";
import type { Preferences } from "../../settings/settingsState.ts";
import { applyAppearance } from "../pages/mountPage.tsx";

/**
 * Takes theme and language from the settings that the main page has stored. It does not use the settings store, which
 * would also write them.
 */
export function followStoredAppearance(): void {
  const apply = () => {
    const { theme = "light", language = "system" } = storedPreferences();
    applyAppearance({ theme, locale: language });
  };
  addEventListener("storage", ({ key }) => key === settingsPersistence.name && apply());
  apply();
}

function storedPreferences(): Partial<Preferences> {
  try {
    return JSON.parse(localStorage.getItem(settingsPersistence.name) ?? "{}").state ?? {};
  } catch {
    return {};
  }
}
