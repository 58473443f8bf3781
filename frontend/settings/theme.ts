import type { Theme } from "../../shared/bridge.ts";
import { applyTheme } from "../shell/theme.ts";
import { useSettingsStore } from "./settingsStore.ts";

/** Keeps page and window in the theme that the settings name, and the settings in the system's where they follow it. */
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
  // The page's own preference follows the window, which may have a theme of its own: the window knows better.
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

/** Copied text keeps its colours: the pale words of the dark theme could not be read on the white page of a letter. */
function copyInLightColours(): void {
  const { classList } = document.documentElement;
  if (!classList.contains("dark")) return;
  classList.remove("dark");
  // This runs before the next frame, so nobody sees the light colours.
  requestAnimationFrame(() => classList.toggle("dark", useSettingsStore.getState().theme === "dark"));
}
