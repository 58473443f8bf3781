import { captureWidget } from "../../../shared/api/widgetCapture.ts";
import { BASE_STYLES } from "../../../shared/widgetFrame.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { drawnBlockTexts } from "../../shell/i18n/texts/drawnBlocks.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import type { BlockRenderer } from "./BlockRenderer.ts";
import { BoundedCache } from "./BoundedCache.ts";
import { hasVisibleContent } from "./markup.ts";
import { WidgetFrame } from "./WidgetFrame.ts";

const DEFAULT_IFRAME_HEIGHT = 60;
const MAX_IFRAME_HEIGHT = 4000;
const HEIGHT_CACHE_MAX = 100;
const CAPTURE_TIMEOUT_MS = 90_000;

const log = createLogger("HtmlWidgetBlock");

const frames = new WeakMap<HTMLElement, WidgetFrame>();
/** The last height of each widget. One that is drawn again starts with it, so that the messages do not jump. */
const heightCache = new BoundedCache<number>(HEIGHT_CACHE_MAX);
/**
 * The key in `heightCache` for the widget in each container: the beginning of its code, which still grows while the
 * code is being written.
 */
const heightKeys = new WeakMap<HTMLElement, string>();

function frameOf(container: HTMLElement, code: string): WidgetFrame {
  const key = code.slice(0, 200);
  heightKeys.set(container, key);
  const known = frames.get(container);
  if (known?.element.isConnected) return known;
  known?.remove();
  const frame = new WidgetFrame(container, {
    title: getTexts(drawnBlockTexts).widget.label,
    onHeight(reported) {
      const height = Math.min(Math.max(reported, 1), MAX_IFRAME_HEIGHT);
      frame.element.style.height = `${height}px`;
      heightCache.set(heightKeys.get(container) ?? key, height);
    },
  });
  frame.element.style.height = `${heightCache.get(key) ?? DEFAULT_IFRAME_HEIGHT}px`;
  frames.set(container, frame);
  return frame;
}

function buildFullHtml(code: string): string {
  return `<!doctype html><html><head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><style>${BASE_STYLES}body { overflow: auto; }</style></head><body>${code}</body></html>`;
}

export const htmlWidget: BlockRenderer = {
  fallbackLanguage: "html",
  seamless: true,
  debounceMs: 200,
  errorSettleMs: 1000,
  // A widget that is as high as its window (`VIEWPORT_HEIGHT`, 600 px) is not folded, even if it has a margin.
  maxHeight: 640,
  buildFullscreenHtml: buildFullHtml,

  preview(code, container) {
    if (!hasVisibleContent(code)) return false;
    frameOf(container, code).preview(code);
    return true;
  },

  async render(code, container) {
    frameOf(container, code).finalize(code);
    return undefined;
  },

  cleanup(container) {
    frames.get(container)?.remove();
    frames.delete(container);
  },

  async captureImage(code, container) {
    const request = {
      html: buildFullHtml(code),
      width: frames.get(container)?.element.clientWidth || undefined,
    };
    try {
      const { pngBase64 } = await callRoute(captureWidget, request, {
        unqueued: true,
        timeoutMs: CAPTURE_TIMEOUT_MS,
      });
      return `data:image/png;base64,${pngBase64}`;
    } catch (error) {
      log.warn("capture request failed:", error);
      return undefined;
    }
  },
};
