import type { Theme } from "../../shared/bridge.ts";

/** Gives page and window the theme; `followsSystem` says that the system chose it. */
export function applyTheme(theme: Theme, followsSystem: boolean): void {
  document.documentElement.classList.toggle("dark", theme === "dark");
  window.__TAVOAGENT_WINDOW_CHROME__?.setAppTheme(theme, followsSystem).catch(() => {});
}
