import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { useBrowserPanelStore } from "../browserPanelStore.ts";
import { PageArea } from "./PageArea.tsx";
import { TabStrip } from "./TabStrip.tsx";
import { Toolbar } from "./Toolbar.tsx";
import { noticeText } from "./tabLabels.ts";
import "./panel.css";

interface BrowserPanelProps {
  showTabs?: boolean;
  showMenu?: boolean;
  /** The window's buttons, which are put at the end of the tab strip. */
  windowControls?: ReactNode;
  onTitleBarDoubleClick?: () => void;
}

/** The active browser tab of the shown workbench. The host lays the web page over the area below the toolbar. */
export function BrowserPanel({
  showTabs = false,
  showMenu = true,
  windowControls,
  onTitleBarDoubleClick,
}: BrowserPanelProps) {
  const { tabs, activeTabId, agentStatus, error } = useBrowserPanelStore((state) => state.snapshot);
  const tab = tabs.find(({ id }) => id === activeTabId);
  return (
    <div className="@container flex min-h-0 min-w-0 flex-1 flex-col bg-surface">
      {showTabs && (
        // biome-ignore lint/a11y/noStaticElementInteractions: a title bar; its window's buttons do the same
        <div
          className="browser-title-bar"
          onDoubleClick={({ target }) => {
            if (!(target as Element).closest("button")) onTitleBarDoubleClick?.();
          }}
        >
          <TabStrip tabs={tabs} activeTabId={activeTabId} />
          {windowControls}
        </div>
      )}
      <Toolbar tab={tab} agentStatus={agentStatus} showMenu={showMenu} />
      {error && (
        <p
          role="status"
          className="flex items-start gap-2 bg-warning-soft px-3 py-1.5 text-note text-warning"
        >
          <TriangleAlert size={14} className="mt-0.5 shrink-0" />
          {noticeText(error)}
        </p>
      )}
      <PageArea tab={tab} />
    </div>
  );
}
