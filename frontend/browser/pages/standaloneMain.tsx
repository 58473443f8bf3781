import { useBrowserPanelStore } from "../browserPanelStore.ts";
import { followStoredAppearance } from "../standalone/followStoredAppearance.ts";
import { StandaloneBrowserApp } from "../standalone/StandaloneBrowserApp.tsx";
import { mountPage } from "./mountPage.tsx";

followStoredAppearance();
await useBrowserPanelStore.getState().initialize();
mountPage(<StandaloneBrowserApp />);
