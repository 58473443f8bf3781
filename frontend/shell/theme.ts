import type { Theme } from "../../shared/bridge.ts";

/** Gives page and window the theme; `followsSystem` says that the system chose it. */
export function applyTheme(theme: Theme, followsSystem: boolean): void {
  const root = document.documentElement;
  root.classList.toggle("dark", theme === "dark");
  const canvas = getComputedStyle(root).getPropertyValue("--tavo-canvas").trim();
  for (const meta of document.querySelectorAll('meta[name="theme-color"]')) {
    meta.setAttribute("content", canvas);
  }
  window.__TAVOAGENT_WINDOW_CHROME__?.setAppTheme(theme, followsSystem).catch(() => {});
}
