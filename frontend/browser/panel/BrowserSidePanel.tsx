/*
 * Draws the browser beside the chat as a sheet that can be resized or maximised. The width comes
 * from the panel store, but a drag overrides it locally until the host has answered. Maximising
 * drops the fixed width and the resize handle, marks the sheet as covering the chat and mounts the
 * overlay host, which takes the sheet itself as its target.
 */
import { Maximize2, Minimize2, PanelRightClose } from "lucide-react";
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from "react";
import { MAX_PANEL_WIDTH, MIN_PANEL_WIDTH } from "../../../shared/browserPanel.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { browserTexts } from "../../shell/i18n/texts/browser.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { useBrowserPanelStore } from "../browserPanelStore.ts";
import { ChatOverlayHost } from "../overlay/ChatOverlayHost.tsx";
import { BrowserPanel } from "./BrowserPanel.tsx";
import { command } from "./panelCommands.ts";

const KEY_STEPS: Record<string, number> = { ArrowLeft: 24, ArrowRight: -24 };

/** The browser as a second sheet beside the chat. Maximised it takes the chat's place, which then floats over it. */
export default function BrowserSidePanel() {
  const { panel } = useTexts(browserTexts);
  const sheet = useRef<HTMLElement>(null);
  const [isMaximized, setMaximized] = useState(false);
  const { width, handle } = usePanelResize(() => sheet.current?.offsetWidth ?? 0);
  useEffect(() => {
    // The web page lies outside the body, where the sheet cannot cut its corners.
    const { style } = document.documentElement;
    // Set on the root element so that it also reaches elements outside the body; removed again
    // when the sheet unmounts.
    style.setProperty("--tavo-view-corners", "0 0 11px 11px");
    return () => void style.removeProperty("--tavo-view-corners");
  }, []);
  return (
    <aside
      ref={sheet}
      aria-label={panel.title}
      data-covers-chat={isMaximized || undefined}
      className="browser-sheet"
      style={isMaximized ? undefined : { width }}
    >
      {!isMaximized && (
        <hr
          aria-label={panel.resize}
          aria-orientation="vertical"
          aria-valuenow={width}
          aria-valuemin={MIN_PANEL_WIDTH}
          aria-valuemax={MAX_PANEL_WIDTH}
          tabIndex={0}
          className="browser-sheet-handle"
          {...handle}
        />
      )}
      <div className="flex min-w-0 flex-1 overflow-hidden rounded-sheet border border-border">
        <BrowserPanel
          showTabs
          onTitleBarDoubleClick={() => setMaximized(!isMaximized)}
          windowControls={
            <>
              <IconButton
                label={isMaximized ? panel.exitMaximize : panel.maximize}
                onClick={() => setMaximized(!isMaximized)}
              >
                {isMaximized ? <Minimize2 size={15} /> : <Maximize2 size={15} />}
              </IconButton>
              <IconButton label={panel.collapse} onClick={() => command(({ hide }) => hide())}>
                <PanelRightClose size={16} />
              </IconButton>
            </>
          }
        />
      </div>
      {isMaximized && <ChatOverlayHost target={sheet} />}
    </aside>
  );
}

/** A drag is the page's own affair; the host hears of the width once, at its end. */
function usePanelResize(drawnWidth: () => number) {
  const storedWidth = useBrowserPanelStore(({ snapshot }) => snapshot.width);
  const press = useRef<{ x: number; width: number; last?: number }>(undefined);
  const [dragged, setDragged] = useState<number>();
  // The dragged width is given up only when the host has settled the call, else the sheet would
  // jump back to the old stored width in between. If the call fails, the sheet returns to the
  // stored width.
  const store = (width: number) =>
    command(({ setWidth }) => setWidth(width).finally(() => setDragged(undefined)));
  const handle = {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      event.preventDefault();
      // Else the web page would get the pointer as soon as it is over it.
      event.currentTarget.setPointerCapture(event.pointerId);
      // Starts from the width on screen, which the layout may have made different from the stored
      // one.
      press.current = { x: event.clientX, width: drawnWidth() };
    },
    onPointerMove({ clientX }: PointerEvent) {
      if (!press.current) return;
      // Moving left widens the sheet: pressed at x 1000 with a width of 400, a pointer at 940
      // gives 400 + 1000 - 940 = 460.
      press.current.last = Math.max(MIN_PANEL_WIDTH, press.current.width + press.current.x - clientX);
      setDragged(press.current.last);
    },
    // Capture is lost on release and also when the browser cancels the pointer, so both end the
    // drag here. A press without a move has no `last` and stores nothing.
    onLostPointerCapture() {
      if (press.current?.last !== undefined) store(press.current.last);
      press.current = undefined;
    },
    onKeyDown({ key }: KeyboardEvent) {
      // Other keys have no step and are ignored. ArrowLeft at a drawn width of 400 stores 424.
      const step = KEY_STEPS[key];
      if (step) store(drawnWidth() + step);
    },
  };
  return { width: dragged ?? storedWidth, handle };
}
