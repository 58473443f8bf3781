import { KEYRING_OPENED_EVENT } from "../../shared/api/secrets.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { bootstrapOpenRouterModelCatalog } from "./providers/openRouterModelCatalog.ts";
import { useSettingsStore } from "./settingsStore.ts";
import { restoreSleepPrevention } from "./sleepPrevention.ts";
import { followThemeSettings } from "./theme.ts";

const log = createLogger("App");

/** Makes the stored settings true for page, window and computer. Nothing else waits for it. */
export function startSettings(): () => void {
  const bootstrapSecrets = () =>
    useSettingsStore
      .getState()
      .bootstrapSecrets()
      .catch((error) => log.warn("Secret bootstrap error", error));
  const stops = [realtimeClient.on(KEYRING_OPENED_EVENT, bootstrapSecrets), followThemeSettings()];
  void bootstrapSecrets();
  bootstrapOpenRouterModelCatalog();
  void restoreSleepPrevention();
  return () => {
    for (const stop of stops) stop();
  };
}
