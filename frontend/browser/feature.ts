import { Globe } from "lucide-react";
import type { Feature } from "../shell/features/Feature.ts";
import { useBrowserPanelStore } from "./browserPanelStore.ts";

export const browser: Feature = {
  sidePanel: {
    icon: Globe,
    label: (t) => t.shellExtras.topBar.openBrowser,
    useState: () =>
      useBrowserPanelStore(({ snapshot }) => {
        if (snapshot.conversationId === null) return "unavailable";
        return snapshot.visible ? "open" : "closed";
      }),
    open: async () => (await import("./panel/panelCommands.ts")).openPanel(),
    hide: () => useBrowserPanelStore.getState().hide(),
    tabIdsOf(conversationId) {
      const { snapshotsBySession, snapshot } = useBrowserPanelStore.getState();
      return (snapshotsBySession[conversationId] ?? snapshot).workbenchTabs.map(({ id }) => id);
    },
    load: () => import("./panel/BrowserSidePanel.tsx"),
  },
  start: async () => (await import("./startBrowserPanel.ts")).startBrowserPanel(),
};
