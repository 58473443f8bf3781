import { Globe, LoaderCircle, Plus, TriangleAlert, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { BrowserTabState } from "../../../shared/browserPanel.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { command } from "./panelCommands.ts";
import { isBlank, tabTitle } from "./tabLabels.ts";

const MIDDLE_BUTTON = 1;

export function TabStrip({ tabs, activeTabId }: { tabs: BrowserTabState[]; activeTabId: string | null }) {
  const { panel } = useTexts(browserTexts);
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
  const element = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    const strip = element.current?.parentElement;
    if (!isActive || !strip) return;
    // Called at once, and again when the strip shrinks.
    const observer = new ResizeObserver(() =>
      element.current?.scrollIntoView({ block: "nearest", inline: "nearest" }),
    );
    observer.observe(strip);
    return () => observer.disconnect();
  }, [isActive]);
  const title = tabTitle(tab);
  const close = () => command(({ closeTab }) => closeTab(tab.id));
  const onKeyDown = ({ key, currentTarget }: KeyboardEvent) => {
    const { previousElementSibling: ArrowLeft, nextElementSibling: ArrowRight } = currentTarget;
    if (key === "Delete") close();
    else if (key === "ArrowLeft" || key === "ArrowRight")
      ({ ArrowLeft, ArrowRight })[key]?.closest("button")?.focus();
  };
  return (
    <button
      ref={element}
      type="button"
      role="tab"
      aria-selected={isActive}
      aria-keyshortcuts="Delete"
      tabIndex={isActive ? 0 : -1}
      title={title}
      data-unloaded={tab.discarded || undefined}
      className="browser-tab"
      onClick={({ target }) => {
        if ((target as Element).closest("[data-close]")) close();
        else command(({ activateTab }) => activateTab(tab.id));
      }}
      onAuxClick={({ button }) => button === MIDDLE_BUTTON && close()}
      onKeyDown={onKeyDown}
    >
      <TabIcon key={tab.faviconUrl} tab={tab} />
      <span className="browser-tab-title">{title}</span>
      {/* A tab may hold no control of its own; the keyboard closes it with Delete. */}
      <span data-close aria-hidden title={format(panel.closeTab, { title })}>
        <X size={13} />
      </span>
    </button>
  );
}

function TabIcon({ tab }: { tab: BrowserTabState }) {
  const [isBroken, setBroken] = useState(false);
  if (tab.isLoading && !isBlank(tab)) return <LoaderCircle size={15} className="animate-spin text-accent" />;
  if (tab.loadError) return <TriangleAlert size={15} className="text-danger" />;
  if (!tab.faviconUrl || isBroken) return <Globe size={15} className="text-muted" />;
  return <img src={tab.faviconUrl} alt="" referrerPolicy="no-referrer" onError={() => setBroken(true)} />;
}
