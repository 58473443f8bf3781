import "../../styles/main.css";
import { type ReactNode, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import type { Theme } from "../../../shared/bridge.ts";
import { getLocale, type LanguageSetting, setLanguage } from "../../shell/i18n/language.ts";
import { TooltipProvider } from "../../shell/ui/Tooltip.tsx";

/**
 * Mounts one of the browser's own pages: a menu, the chat overlay or the standalone window. They run none of the main
 * page's start-up tasks.
 */
export function mountPage(page: ReactNode): void {
  createRoot(document.getElementById("root") as HTMLElement).render(
    <StrictMode>
      <TooltipProvider>{page}</TooltipProvider>
    </StrictMode>,
  );
}

export function applyAppearance({ theme, locale }: { theme: Theme; locale: LanguageSetting }): void {
  setLanguage(locale);
  document.documentElement.classList.toggle("dark", theme === "dark");
  document.documentElement.lang = getLocale();
}
