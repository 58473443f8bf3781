import type { RuntimeConfiguration } from "../../../shared/bridge.ts";
import { realtimeClient } from "../api/RealtimeClient.ts";
import { initializeProductEdition } from "../productEdition.ts";
import { delay } from "./backendHealth.ts";

const CONFIGURATION_TIMEOUT_MS = 5000;

/** The page goes on without a configuration after a while; one that arrives later is taken then. */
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
