import type { Theme } from "../../shared/bridge.ts";
import { applyTheme } from "../shell/theme.ts";
import { useSettingsStore } from "./settingsStore.ts";

/** Applies the theme setting to the page and the window, and updates the setting when it follows the system's theme. */
export function followThemeSettings(): () => void {
  const chrome = window.__TAVOAGENT_WINDOW_CHROME__;
  const preference = matchMedia("(prefers-color-scheme: dark)");
  const preferred = (): Theme => (preference.matches ? "dark" : "light");
  const apply = () => {
    const { theme, followSystemTheme } = useSettingsStore.getState();
    applyTheme(theme, followSystemTheme);
  };
  const synchronize = (theme: Theme) => {
    useSettingsStore.getState().syncThemeFromSystem(theme);
    apply();
  };
  // In the program's own window, `prefers-color-scheme` tells the window's theme, which can differ from the system's.
  // So the window is asked for the system's theme.
  const readSystemTheme = () => {
    if (chrome) chrome.getSystemTheme().then(synchronize, () => {});
    else synchronize(preferred());
  };

  synchronize(preferred());
  readSystemTheme();
  const stops = [
    useSettingsStore.subscribe((state, previous) => {
      if (state.followSystemTheme && !previous.followSystemTheme) readSystemTheme();
      else if (state.theme !== previous.theme || state.followSystemTheme !== previous.followSystemTheme)
        apply();
    }),
    chrome?.onSystemThemeChanged(synchronize),
  ];
  document.addEventListener("copy", copyInLightColours);
  const onPreferenceChange = () => synchronize(preferred());
  if (!chrome) preference.addEventListener("change", onPreferenceChange);
  return () => {
    for (const stop of stops) stop?.();
    document.removeEventListener("copy", copyInLightColours);
    preference.removeEventListener("change", onPreferenceChange);
  };
}

/**
 * Copied text keeps its colours. The dark theme's pale text could not be read on the white page of a letter, so the
 * page is switched to the light theme while the browser copies.
 */
function copyInLightColours(): void {
  const { classList } = document.documentElement;
  if (!classList.contains("dark")) return;
  classList.remove("dark");
  // The page is light only while the browser copies: it is dark again before anybody sees it.
  requestAnimationFrame(() => classList.toggle("dark", useSettingsStore.getState().theme === "dark"));
}
