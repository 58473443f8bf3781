import { useSettingsStore } from "../settings/settingsStore.ts";

/** What the user searches for, trimmed and in lower case. */
export function useToolboxSearch(): string {
  return useSettingsStore((state) => state.toolboxSearchQuery.trim().toLowerCase());
}
