/*
 * Starts the standalone window. The failure handler is registered before the store initializes,
 * and the page is mounted only once that has succeeded.
 */
import { useBrowserPanelStore } from "../browserPanelStore.ts";
import { showPanelFailure } from "../panel/panelCommands.ts";
import { followStoredAppearance } from "../standalone/followStoredAppearance.ts";
import { StandaloneBrowserApp } from "../standalone/StandaloneBrowserApp.tsx";
import { mountPage } from "./mountPage.tsx";

followStoredAppearance();
window.__TAVOAGENT_BROWSER__?.onFailure?.(showPanelFailure);
await useBrowserPanelStore.getState().initialize();
mountPage(<StandaloneBrowserApp />);
