import { PanelRight } from "lucide-react";
import { useBrowserPanelStore } from "../browser/browserPanelStore.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import type { Feature } from "../shell/features/Feature.ts";
import { useExtraTabStore } from "./panel/extraTabStore.ts";

export const workbench: Feature = {
  sidePanel: {
    icon: PanelRight,
    label: (t) => t.shellExtras.topBar.openWorkbench,
    useState() {
      const isFolded = useSettingsStore((state) => state.rightPanelCollapsed);
      const hasExtraTab = useExtraTabStore(({ content }) => content !== null);
      return useBrowserPanelStore(({ snapshot }) => {
        if (snapshot.conversationId === null)
          return window.__TAVOAGENT_BROWSER__ ? "starting" : "unavailable";
        return (snapshot.visible || hasExtraTab) && !isFolded ? "open" : "closed";
      });
    },
    open: async () => (await import("./panel/folding.ts")).unfoldPanel(),
    hide: () => useBrowserPanelStore.getState().hide(),
    tabIdsOf(conversationId) {
      const { snapshotsBySession, snapshot } = useBrowserPanelStore.getState();
      return (snapshotsBySession[conversationId] ?? snapshot).workbenchTabs.map(({ id }) => id);
    },
    load: () => import("./panel/RightPanel.tsx"),
  },
  filePreview: () =>
    window.__TAVOAGENT_BROWSER__ &&
    (async (path) =>
      (await import("./preview/previewStore.ts")).usePreviewStore.getState().openPreview(path)),
  async start() {
    // The workbench starts when the page is idle, since the first screen does not need it.
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 2000 }));
    return (await import("./startWorkbench.ts")).startWorkbench();
  },
};
