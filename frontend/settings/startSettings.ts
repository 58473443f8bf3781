import { createLogger } from "../shell/logging/logger.ts";
import { bootstrapOpenRouterModelCatalog } from "./providers/openRouterModelCatalog.ts";
import { useSettingsStore } from "./settingsStore.ts";
import { restoreSleepPrevention } from "./sleepPrevention.ts";
import { followThemeSettings } from "./theme.ts";

const log = createLogger("App");

/** Makes the stored settings true for page, window and computer. Nothing else waits for it. */
export function startSettings(): () => void {
  useSettingsStore
    .getState()
    .bootstrapSecrets()
    .catch((error) => log.warn("Secret bootstrap error", error));
  bootstrapOpenRouterModelCatalog();
  void restoreSleepPrevention();
  return followThemeSettings();
}
