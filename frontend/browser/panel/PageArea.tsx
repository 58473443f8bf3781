/*
 * Reserves the space for the web page and reports its bounds to the host, which draws the page
 * there. While the area is mounted, the native view is released from the suspension that holds
 * when there is no area, and covering layers are watched. The element itself contains only a
 * notice, for no tab, a failed load or a blank tab.
 */
import { Globe, Plus, TriangleAlert } from "lucide-react";
import { useEffect, useRef } from "react";
import type { BrowserTabState } from "../../../shared/browserPanel.ts";
import type { Rectangle } from "../../../shared/Rectangle.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { startNativeViewOverlayCoordinator } from "../blockingOverlays.ts";
import { NO_PAGE_AREA, setNativeViewSuspended } from "../nativeViewSuspension.ts";
import { useReportedBounds } from "../useReportedBounds.ts";
import { command } from "./panelCommands.ts";
import { failureOf, isBlank } from "./tabLabels.ts";

/**
 * Kept outside the component so that the hook gets the same function on every render.
 */
const reportBounds = (bounds: Rectangle) => command((panel) => panel.setBounds(bounds));

/** The area over which the host lays the web page. For a tab without a page it shows a notice. */
export function PageArea({ tab }: { tab: BrowserTabState | undefined }) {
  const area = useRef<HTMLDivElement>(null);
  useReportedBounds(area, reportBounds);
  useEffect(() => {
    // Watches for layers that cover the window, only while this area exists: without it there is no web page that could
    // lie on top of them.
    const stopWatching = startNativeViewOverlayCoordinator();
    // This suspension has a key of its own, so clearing it says only that an area exists again.
    // The cleanup sets it once more, or the native view could stay on screen with no place
    // reserved for it.
    setNativeViewSuspended(NO_PAGE_AREA, false);
    return () => {
      setNativeViewSuspended(NO_PAGE_AREA, true);
      stopWatching();
    };
  }, []);
  return (
    <div
      ref={area}
      data-page-area
      className="grid min-h-0 flex-1 grid-cols-1 place-items-center overflow-hidden"
    >
      <Notice tab={tab} />
    </div>
  );
}

function Notice({ tab }: { tab: BrowserTabState | undefined }) {
  const { panel } = useTexts(browserTexts);
  const globe = <Globe size={26} strokeWidth={1.5} />;
  if (!tab) {
    const action = (
      <Button variant="outline" size="sm" onClick={() => command(({ createTab }) => createTab())}>
        <Plus size={14} />
        {panel.newTab}
      </Button>
    );
    return <EmptyState icon={globe} title={panel.noTabs} action={action} />;
  }
  // Tested before the blank case, so a tab with a load error shows the failure and the address
  // that failed, whatever its own address is.
  if (tab.loadError) {
    const { title, detail } = failureOf(tab.loadError);
    return (
      <div role="alert" className="max-w-full">
        <EmptyState
          icon={<TriangleAlert size={24} className="text-danger" />}
          title={title}
          hint={detail}
          action={
            <>
              <p className="-mt-2 mb-4 line-clamp-2 max-w-80 select-text break-all text-muted text-note">
                {tab.loadError.url}
              </p>
              <Button variant="outline" size="sm" onClick={() => command(({ reload }) => reload(tab.id))}>
                {panel.reload}
              </Button>
            </>
          }
        />
      </div>
    );
  }
  // For a tab with a page this is false, which React draws as nothing, and the area stays empty.
  return isBlank(tab) && <EmptyState icon={globe} title={panel.newTab} hint={panel.blankHint} />;
}
