import { Moon, Power, Settings, Sun } from "lucide-react";
import { useEffect, useState } from "react";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { Place } from "../../shell/features/Place.tsx";
import { useI18n } from "../../shell/i18n/language.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { quitProgram } from "./quitProgram.ts";

export function SidebarFooter() {
  const { t } = useI18n();
  return (
    <footer className="flex items-center gap-0.5 border-border border-t pt-2">
      <div className="flex min-w-0 flex-1 items-center gap-0.5">
        <Place name="sidebarFootTools" />
      </div>
      <ThemeButton />
      <IconButton label={t.settings.title} onClick={() => useSettingsStore.getState().openSystemSettings()}>
        <Settings size={16} />
      </IconButton>
      <QuitButton />
    </footer>
  );
}

function ThemeButton() {
  const { t } = useI18n();
  const isDark = useSettingsStore(({ theme }) => theme === "dark");
  return (
    <IconButton
      label={isDark ? t.sidebar.switchToLight : t.sidebar.switchToDark}
      onClick={() => useSettingsStore.getState().setTheme(isDark ? "light" : "dark")}
    >
      {isDark ? <Sun size={16} /> : <Moon size={16} />}
    </IconButton>
  );
}

/**
 * Quits the program, since closing the window only hides it. The button is shown only where no tray icon offers to
 * quit.
 */
function QuitButton() {
  const { t } = useI18n();
  const [isNeeded, setNeeded] = useState(false);
  useEffect(() => {
    window.__TAVOAGENT_WINDOW_CHROME__?.hasTray().then(
      (hasTray) => setNeeded(!hasTray),
      () => {},
    );
  }, []);
  if (!isNeeded) return null;
  return (
    <IconButton label={t.common.quit} onClick={() => void quitProgram()}>
      <Power size={16} />
    </IconButton>
  );
}
