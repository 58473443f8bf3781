import { useSettingsStore } from "../settings/settingsStore.ts";
import type { MainView } from "../shell/features/Feature.ts";
import { contributionsTo } from "../shell/features/places.ts";

export function offeredViews(): MainView[] {
  return contributionsTo("views").filter(({ isOffered }) => isOffered?.() ?? true);
}

/** The feature's screen that is shown in place of the chat; undefined while the chat is shown. */
export function useShownView(): MainView | undefined {
  const viewMode = useSettingsStore((state) => state.viewMode);
  return offeredViews().find(({ mode }) => mode === viewMode);
}
