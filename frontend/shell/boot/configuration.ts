import type { RuntimeConfiguration } from "../../../shared/bridge.ts";
import { realtimeClient } from "../api/RealtimeClient.ts";
import { initializeProductEdition } from "../productEdition.ts";
import { delay } from "./backendHealth.ts";

const CONFIGURATION_TIMEOUT_MS = 5000;

/** Waits up to five seconds for the configuration. If it arrives later, it is still applied. */
export async function loadConfiguration(): Promise<void> {
  const asked =
    window.__TAVOAGENT_CONFIG_LOADER__?.load() ??
    import("./webConfiguration.ts").then(({ loadWebConfiguration }) => loadWebConfiguration());
  const loading = asked.then(takeConfiguration);
  await Promise.race([loading, delay(CONFIGURATION_TIMEOUT_MS)]).catch(() => {});
}

function takeConfiguration(configuration: RuntimeConfiguration): void {
  window.__TAVOAGENT_CONFIG__ = configuration;
  initializeProductEdition(configuration.businessEdition);
  realtimeClient.connect(configuration.apiToken);
}
