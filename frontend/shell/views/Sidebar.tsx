/*
 * Draws the column at the window's side: the name and slogan at the top, and the entries for
 * settings and quitting at the bottom. An empty element that takes up the free height keeps the
 * two apart. The entries act through the settings store and through objects on `window`, so the
 * sidebar passes nothing down to them.
 */
import { Power, Settings } from "lucide-react";
import { useEffect, useState } from "react";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useI18n } from "../i18n/language.ts";

export function Sidebar() {
  const { t } = useI18n();
  return (
    <nav className="flex w-[264px] shrink-0 flex-col px-2 pt-16 pb-3">
      <header className="px-2.5">
        <h1 className="flex items-baseline gap-1.5">
          <span className="font-bold text-h1">TAVO</span>
          <span className="font-semibold text-muted text-note tracking-[0.12em]">AGENT</span>
        </h1>
        <p className="text-muted text-note">{t.common.slogan}</p>
      </header>
      <div className="flex-1" />
      <SettingsEntry />
      <QuitEntry />
    </nav>
  );
}

/**
 * Reads the store only at the click, so the entry does not render again when settings change.
 */
function SettingsEntry() {
  const { t } = useI18n();
  return (
    <button
      type="button"
      className="flex items-center gap-2 rounded-row px-2.5 py-2 text-list text-secondary hover:bg-hover"
      onClick={() => useSettingsStore.getState().openSystemSettings()}
    >
      <Settings size={15} />
      {t.settings.title}
    </button>
  );
}

/** Closing the window only hides it. Where no tray icon offers to quit, this does. */
function QuitEntry() {
  const { t } = useI18n();
  // Starts as false, so the button does not flash up before the answer is there. It also stays
  // hidden if the window object is absent or the question fails.
  const [needed, setNeeded] = useState(false);
  useEffect(() => {
    window.__TAVOAGENT_WINDOW_CHROME__?.hasTray().then(
      (hasTray) => setNeeded(!hasTray),
      () => {},
    );
  }, []);
  if (!needed) return null;
  return (
    <button
      type="button"
      className="flex items-center gap-2 rounded-row px-2.5 py-2 text-list text-secondary hover:bg-hover"
      onClick={() => void window.__TAVOAGENT_BACKEND__?.appExit()}
    >
      <Power size={15} />
      {t.common.quit}
    </button>
  );
}
