import { LoaderCircle } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { WidgetFrame } from "../../../messages/drawn/WidgetFrame.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import "./resultLoading.css";

/** Enlarges the agent's pages, which are written for a screen on a desk but read here from three metres away. */
const RESULT_ZOOM = 1.6;
const FIRST_HEIGHT = 720;
/** How long the page's size must stay the same before the page is shown: its scripts may still be drawing. */
const SETTLE_MS = 300;
/** The height that the frame reports while it is still empty, which is only its own padding. */
const EMPTY_HEIGHT = 32;
const LONGEST_WAIT_MS = 5000;
/** How often a page that is too wide is made smaller. Text does not shrink exactly, so once may not be enough. */
const MOST_FITTINGS = 3;

/** Shows a page that the agent has written. People can look at it, but not click or type in it. */
export function HtmlResultFrame({ html }: { html: string }) {
  const { dashboard: texts } = useTexts(warroomTexts);
  const container = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState<number>();
  const [zoom, setZoom] = useState(RESULT_ZOOM);
  useEffect(() => {
    if (!container.current) return;
    setHeight(undefined);
    setZoom(RESULT_ZOOM);
    let fittings = 0;
    let settling: ReturnType<typeof setTimeout> | undefined;
    let isSettled = false;
    const settleAt = (measured: number, delay: number) => {
      clearTimeout(settling);
      settling = setTimeout(() => {
        // After the longest wait the page is shown in any case. On a slow computer it may not be complete then, so
        // sizes that it reports later still count.
        isSettled = delay === SETTLE_MS;
        setHeight(measured);
      }, delay);
    };
    // Some pages report no height of their own. They are shown at this height after the longest wait.
    settleAt(FIRST_HEIGHT / RESULT_ZOOM, LONGEST_WAIT_MS);
    const frame = new WidgetFrame(container.current, {
      title: texts.result,
      // Only the first settled height counts. A page that is as tall as its frame would otherwise make the frame grow
      // for ever.
      onHeight(measured, width) {
        if (isSettled || measured <= EMPTY_HEIGHT) return;
        const { clientWidth } = frame.element;
        if (fittings === MOST_FITTINGS || width <= clientWidth) return settleAt(measured, SETTLE_MS);
        // The page is wider than the screen, and nobody could see the rest of it. Make it smaller, by one pixel more
        // than necessary: its width then changes, and it reports its size again.
        fittings++;
        setZoom((zoom) => (zoom * clientWidth) / (width + 1));
        settleAt(measured, LONGEST_WAIT_MS);
      },
    });
    frame.element.classList.add("warroom-html-result");
    frame.element.inert = true;
    frame.finalize(html);
    return () => {
      clearTimeout(settling);
      frame.remove();
    };
  }, [html, texts]);
  const isLoading = height === undefined;
  return (
    <div className="relative overflow-hidden rounded-[20px]">
      <div
        ref={container}
        style={{ zoom, height: height ?? FIRST_HEIGHT / RESULT_ZOOM }}
        className={`transition-opacity duration-200 [&>iframe]:block [&>iframe]:size-full ${isLoading ? "opacity-0" : ""}`}
      />
      {isLoading && (
        <div className="result-loading absolute inset-0 flex flex-col items-center justify-center gap-6 bg-sunken text-[28px] text-secondary">
          <p role="status" className="flex items-center gap-4">
            <LoaderCircle size={36} className="animate-spin text-accent" />
            {texts.loadingPage}
          </p>
          <div aria-hidden className="flex items-center gap-5">
            <div className="h-3 w-[420px] overflow-hidden rounded-full bg-card">
              <div className="result-loading-bar h-full origin-left bg-accent" />
            </div>
            <span className="result-loading-percent w-20 tabular-nums" />
          </div>
        </div>
      )}
    </div>
  );
}
