/*
 * Draws the card of general settings, with one small component for each row. The rows defined here
 * take their value from the settings store and keep no copy of it, so a change shows up only once
 * the store has it. Language, theme and auto-hiding are written straight to the store. The sleep
 * setting goes through `setSleepPrevention` instead, which asks the host first and changes the
 * store after the host has agreed.
 */
import { useState } from "react";
import { useI18n } from "../../shell/i18n/language.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { Select } from "../../shell/ui/Select.tsx";
import { Toggle } from "../../shell/ui/Toggle.tsx";
import { useSettingsStore } from "../settingsStore.ts";
import { setSleepPrevention } from "../sleepPrevention.ts";
import { RetentionCleanupRow } from "./RetentionCleanupRow.tsx";
import { SettingsRow } from "./SettingsRow.tsx";
import { SettingsSectionHeader } from "./SettingsSectionHeader.tsx";

const log = createLogger("GeneralSection");

export default function GeneralSection() {
  const { t } = useI18n();
  return (
    <>
      <SettingsSectionHeader title={t.settings.general} />
      <div className="mt-4 rounded-card border border-border bg-card">
        <LanguageRow />
        <ThemeRow />
        <PreventSleepRow />
        <AutoHideRow />
        <RetentionCleanupRow />
      </div>
    </>
  );
}

/**
 * Here "system" is a stored value like the two languages, so a single setter covers the whole
 * list. The cast to the setting's type holds as long as the options below offer only values of
 * that type.
 */
function LanguageRow() {
  const { t } = useI18n();
  const language = useSettingsStore((state) => state.language);
  const setLanguage = useSettingsStore((state) => state.setLanguage);
  return (
    <SettingsRow label={t.settings.language}>
      <Select
        className="w-40"
        value={language}
        onChange={(value) => setLanguage(value as typeof language)}
        options={[
          { value: "system", label: t.settings.followSystem },
          { value: "zh-CN", label: t.settings.chinese },
          { value: "en-US", label: t.settings.english },
        ]}
      />
    </SettingsRow>
  );
}

function ThemeRow() {
  const { t } = useI18n();
  // Two stored fields become one choice: with `followSystemTheme` on and `theme` at "dark", the
  // list shows "system". Picking light or dark calls `setTheme` alone, so the row relies on that
  // action to end the following as well; otherwise the list would stay at "system".
  const theme = useSettingsStore((state) => (state.followSystemTheme ? "system" : state.theme));
  const { setTheme, setFollowSystemTheme } = useSettingsStore.getState();
  return (
    <SettingsRow label={t.settings.theme}>
      <Select
        className="w-40"
        value={theme}
        onChange={(value) =>
          value === "system" ? setFollowSystemTheme(true) : setTheme(value as "light" | "dark")
        }
        options={[
          { value: "system", label: t.settings.followSystem },
          { value: "light", label: t.settings.light },
          { value: "dark", label: t.settings.dark },
        ]}
      />
    </SettingsRow>
  );
}

function PreventSleepRow() {
  const { t } = useI18n();
  const preventSleep = useSettingsStore((state) => state.preventSleep);
  const [isChanging, setChanging] = useState(false);
  const change = async () => {
    // The switch isn't disabled while the host is answering, so further presses are dropped here.
    // They would still see the old `preventSleep` and ask for the same state again.
    if (isChanging) return;
    setChanging(true);
    try {
      // The switch shows the stored value throughout, so there is nothing to set back when this
      // fails.
      await setSleepPrevention(!preventSleep);
    } catch (error) {
      log.warn("set_prevent_sleep failed", error);
      useToastStore.getState().addToast({ type: "error", title: t.settings.preventSleepUpdateFailed });
    }
    // Reached after a failure too, since the `catch` block doesn't throw again. Otherwise one
    // failure would leave the switch without effect until the row is mounted anew.
    setChanging(false);
  };
  return (
    <SettingsRow label={t.settings.preventSleep} hint={t.settings.preventSleepHint}>
      <Toggle
        size="md"
        checked={preventSleep}
        onChange={() => void change()}
        aria-label={t.settings.preventSleep}
      />
    </SettingsRow>
  );
}

function AutoHideRow() {
  const { t } = useI18n();
  const isOn = useSettingsStore((state) => state.autoHideInactiveConversations);
  const { setAutoHideInactiveConversations } = useSettingsStore.getState();
  return (
    <SettingsRow label={t.settings.autoHideInactive} hint={t.settings.autoHideInactiveHint}>
      <Toggle
        size="md"
        checked={isOn}
        onChange={() => setAutoHideInactiveConversations(!isOn)}
        aria-label={t.settings.autoHideInactive}
      />
    </SettingsRow>
  );
}
