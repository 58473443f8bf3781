import { useSettingsStore } from "../settings/settingsStore.ts";

/** The text in the toolbox's search field, trimmed and in lower case. */
export function useToolboxSearch(): string {
  return useSettingsStore((state) => state.toolboxSearchQuery.trim().toLowerCase());
}
