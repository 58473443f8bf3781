import { LoaderCircle } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { WidgetFrame } from "../../../messages/drawn/WidgetFrame.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { warroomTexts } from "../../../shell/i18n/texts/warroom.ts";
import "./resultLoading.css";

/** Pages are written for a desk, and read from three metres away. */
const RESULT_ZOOM = 1.6;
const FIRST_HEIGHT = 720;
/** Its scripts may still draw. */
const SETTLE_MS = 300;
/** What the frame reports before the page is in it: its own padding. */
const EMPTY_HEIGHT = 32;
const LONGEST_WAIT_MS = 5000;
/** Smaller letters are not exactly narrower by as much. */
const MOST_FITTINGS = 3;

/** The agent's page as a part of the screen: it can be looked at, not worked with. */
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
        // A slow computer needs longer than anybody waits here: what the page reports then still counts.
        isSettled = delay === SETTLE_MS;
        setHeight(measured);
      }, delay);
    };
    // Some pages have no height of their own.
    settleAt(FIRST_HEIGHT / RESULT_ZOOM, LONGEST_WAIT_MS);
    const frame = new WidgetFrame(container.current, {
      title: texts.result,
      // Only once: a page as tall as its frame would grow with it for ever.
      onHeight(measured, width) {
        if (isSettled || measured <= EMPTY_HEIGHT) return;
        const { clientWidth } = frame.element;
        if (fittings === MOST_FITTINGS || width <= clientWidth) return settleAt(measured, SETTLE_MS);
        // Nobody could see the rest of it. With more room, a pixel more than it needs, it reports another size.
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
