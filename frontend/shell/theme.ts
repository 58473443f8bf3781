import type { Theme } from "../../shared/bridge.ts";

/**
 * Applies the theme to the page and to the window's frame. `followsSystem` says that it is the system's theme, not one
 * that the user has chosen.
 */
export function applyTheme(theme: Theme, followsSystem: boolean): void {
  document.documentElement.classList.toggle("dark", theme === "dark");
  window.__TAVOAGENT_WINDOW_CHROME__?.setAppTheme(theme, followsSystem).catch(() => {});
}
