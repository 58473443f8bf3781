import {
  type MessageFromWidget,
  type MessageToWidget,
  WIDGET_FRAME_PATH,
} from "../../../shared/widgetFrame.ts";
import { getApiBaseAs } from "../../shell/api/localApi.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { drawnBlockTexts } from "../../shell/i18n/texts/drawnBlocks.ts";
import { extractScriptUrls, sanitizeForStreaming } from "./markup.ts";
import { openWebAddress } from "./openWebAddress.ts";

const PREVIEW_INTERVAL = 150;

interface WidgetFrameOptions {
  title: string;
  /** The content's size, as the widget tells it. Without this the frame has the whole window. */
  onHeight?: (height: number, width: number) => void;
  /** While the frame has the focus, the page hears no key. */
  onEscape?: () => void;
}

/** The only place where a model's HTML is shown. Nothing here waits for the frame: its scripts may never end. */
export class WidgetFrame {
  readonly element = document.createElement("iframe");
  readonly #options: WidgetFrameOptions;
  #isReady = false;
  /** What is posted before the frame's page has loaded gets lost. */
  #waiting: MessageToWidget | undefined;
  #previewCode = "";
  #previewSentAt = -Infinity;
  #previewTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(container: HTMLElement, options: WidgetFrameOptions) {
    this.#options = options;
    this.element.title = options.title;
    this.element.className = "widget-frame";
    this.element.sandbox.add("allow-scripts");
    // With the focus it would hear what the user types, and each key would count as his act in the frame.
    this.element.allow = "focus-without-user-activation 'none'";
    this.element.src = getApiBaseAs("widgets") + WIDGET_FRAME_PATH;
    this.element.addEventListener("load", this.#onLoad, { once: true });
    addEventListener("message", this.#onMessage);
    container.append(this.element);
  }

  /** Shows the newest markup without its scripts, a few times a second at most. */
  preview(code: string): void {
    this.#previewCode = code;
    const pause = this.#previewSentAt + PREVIEW_INTERVAL - performance.now();
    if (pause <= 0) this.#sendPreview();
    else this.#previewTimer ??= setTimeout(() => this.#sendPreview(), pause);
  }

  finalize(html: string): void {
    this.#cancelPreview();
    this.#post({ type: "widget:finalize", html, isFullScreen: !this.#options.onHeight });
  }

  remove(): void {
    this.#cancelPreview();
    removeEventListener("message", this.#onMessage);
    this.element.remove();
  }

  #sendPreview(): void {
    this.#cancelPreview();
    this.#previewSentAt = performance.now();
    const html = sanitizeForStreaming(this.#previewCode, getTexts(drawnBlockTexts).chartPlaceholder);
    const scripts = extractScriptUrls(this.#previewCode);
    this.#post({ type: "widget:update", html, ...(scripts.length > 0 && { scripts }) });
  }

  #cancelPreview(): void {
    clearTimeout(this.#previewTimer);
    this.#previewTimer = undefined;
  }

  #post(message: MessageToWidget): void {
    if (this.#isReady) this.element.contentWindow?.postMessage(message, "*");
    else this.#waiting = message;
  }

  readonly #onLoad = () => {
    this.#isReady = true;
    if (this.#waiting) this.#post(this.#waiting);
    this.#waiting = undefined;
  };

  readonly #onMessage = (event: MessageEvent<MessageFromWidget | null>) => {
    const { source, data } = event;
    if (source !== this.element.contentWindow) return;
    if (data?.type === "tavo-widget-resize" && Number.isFinite(data.height))
      this.#options.onHeight?.(data.height, data.width);
    if (data?.type === "tavo-widget-escape") this.#options.onEscape?.();
    // An address can carry data out. The page's own activation would not do: typing in the composer gives it.
    const hasUserActed = (event as { userActivation?: UserActivation }).userActivation?.isActive;
    if (data?.type === "tavo-widget-link" && hasUserActed) openWebAddress(data.url);
  };
}
