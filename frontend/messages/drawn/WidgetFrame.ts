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
  /** Called with the size of the content. Without this callback the widget fills its frame. */
  onHeight?: (height: number, width: number) => void;
  /** Called when the user presses Escape inside the frame: the page itself gets no key events from there. */
  onEscape?: () => void;
}

/**
 * The sandboxed frame in which the HTML of an answer runs. Nothing here waits for a reply from the frame: its scripts
 * may loop forever.
 */
export class WidgetFrame {
  readonly element = document.createElement("iframe");
  readonly #options: WidgetFrameOptions;
  #isReady = false;
  /** The message to send once the frame's page has loaded. Posted earlier, it would be lost. */
  #waiting: MessageToWidget | undefined;
  #previewCode = "";
  #previewSentAt = -Infinity;
  #previewTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(container: HTMLElement, options: WidgetFrameOptions) {
    this.#options = options;
    this.element.title = options.title;
    this.element.className = "widget-frame";
    this.element.sandbox.add("allow-scripts");
    // If a widget could take the focus by itself, it would read what the user types, and each key press would permit it
    // to open a link.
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
    // A link opens only after the user has acted inside the widget, since its address can carry data out. The page's
    // own `userActivation` would not do: typing in the composer activates it too.
    const hasUserActed = (event as { userActivation?: UserActivation }).userActivation?.isActive;
    if (data?.type === "tavo-widget-link" && hasUserActed) openWebAddress(data.url);
  };
}
