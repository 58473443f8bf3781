/*
 * Draws the row of tabs and the button that adds one. It keeps no list of its own: activating,
 * closing and adding go to the host as commands, and the row changes when new props arrive. The
 * only local state is whether a tab's icon has failed to load.
 */
import { Globe, LoaderCircle, Plus, TriangleAlert } from "lucide-react";
import { useState } from "react";
import type { BrowserTabState } from "../../../shared/browserPanel.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { StripTab } from "../../shell/ui/StripTab.tsx";
import { command } from "./panelCommands.ts";
import { isBlank, tabTitle } from "./tabLabels.ts";

export function TabStrip({ tabs, activeTabId }: { tabs: BrowserTabState[]; activeTabId: string | null }) {
  const { panel } = useTexts(browserTexts);
  // A vertical wheel movement scrolls the tabs sideways. Without tabs the list is left out, but
  // the add button stays.
  return (
    <div className="flex min-w-0 flex-1 items-center gap-0.5">
      {tabs.length > 0 && (
        <div
          role="tablist"
          aria-label={panel.tabs}
          className="browser-tabs"
          onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy(deltaY, 0)}
        >
          {tabs.map((tab) => (
            <Tab key={tab.id} tab={tab} isActive={tab.id === activeTabId} />
          ))}
        </div>
      )}
      <IconButton label={panel.addTab} size="icon-xs" onClick={() => command(({ createTab }) => createTab())}>
        <Plus size={16} />
      </IconButton>
    </div>
  );
}

function Tab({ tab, isActive }: { tab: BrowserTabState; isActive: boolean }) {
  const { panel } = useTexts(browserTexts);
  const title = tabTitle(tab);
  // The icon is keyed by its address, so a new address mounts a fresh `TabIcon` and an earlier
  // failure is forgotten.
  return (
    <StripTab
      title={title}
      icon={<TabIcon key={tab.faviconUrl} tab={tab} />}
      isActive={isActive}
      isUnloaded={tab.discarded}
      closeLabel={format(panel.closeTab, { title })}
      className="browser-tab"
      onActivate={() => command(({ activateTab }) => activateTab(tab.id))}
      onClose={() => command(({ closeTab }) => closeTab(tab.id))}
    />
  );
}

/**
 * The first case that fits wins: loading hides an earlier error, and an error hides the site's
 * icon. A blank tab shows no spinner even while it loads.
 */
function TabIcon({ tab }: { tab: BrowserTabState }) {
  const [isBroken, setBroken] = useState(false);
  if (tab.isLoading && !isBlank(tab)) return <LoaderCircle size={15} className="animate-spin text-accent" />;
  if (tab.loadError) return <TriangleAlert size={15} className="text-danger" />;
  if (!tab.faviconUrl || isBroken) return <Globe size={15} className="text-muted" />;
  return <img src={tab.faviconUrl} alt="" referrerPolicy="no-referrer" onError={() => setBroken(true)} />;
}
