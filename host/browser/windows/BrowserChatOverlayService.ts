import { isDeepStrictEqual } from "node:util";
import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import type { ChildFrame } from "../../../desktop/window/ChildFrame.ts";
import {
  type BrowserChatOverlayState,
  INITIAL_OVERLAY_STATE,
  type OverlayContentSize,
} from "../../../shared/browserWindows.ts";
import type { Rectangle } from "../../../shared/Rectangle.ts";
import { log } from "../../log.ts";
import { calculateBrowserChatOverlayBounds } from "./overlayBounds.ts";
import { frameMaker } from "./panelFrames.ts";

/** Time between two updates of the overlay. A streaming answer changes far more often. */
const STATE_PUBLISH_INTERVAL_MS = 125;
const MAX_RETRY_DELAY_MS = 30_000;

/**
 * The chat that floats over a web page. The main page says where it stands and what it shows, and the overlay's page
 * reports how much room that takes. What the user sends in the overlay goes back to the main page.
 */
export class BrowserChatOverlayService {
  readonly #window: AppWindow;
  readonly #makeFrame: ReturnType<typeof frameMaker>;
  #frame: ChildFrame | undefined;
  #state = INITIAL_OVERLAY_STATE;
  #published: BrowserChatOverlayState | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isPublishing = false;
  #failures = 0;
  #contentSize: OverlayContentSize | undefined;
  #bounds: Rectangle | undefined;

  constructor(window: AppWindow) {
    this.#window = window;
    this.#makeFrame = frameMaker(window, "overlay");
  }

  /** Members that the update leaves out stay as they are. */
  update(update: Partial<BrowserChatOverlayState>): void {
    this.#state = { ...this.#state, ...update };
    if (this.#isWanted) {
      this.#applyBounds();
      this.#schedulePublication();
    } else {
      this.#cancelPublication();
      this.#frame?.hide();
    }
  }

  dispose(): void {
    this.#cancelPublication();
    this.#state = INITIAL_OVERLAY_STATE;
    this.#closeFrame();
  }

  get #isWanted(): boolean {
    return this.#state.visible && this.#state.bounds !== null;
  }

  /** Sends the state to the overlay soon. Changes until then are merged, and the newest state is always sent last. */
  #schedulePublication(): void {
    if (this.#timer || this.#isPublishing || !this.#isWanted || this.#published === this.#state) return;
    const delay = Math.min(STATE_PUBLISH_INTERVAL_MS * 2 ** this.#failures, MAX_RETRY_DELAY_MS);
    this.#timer = setTimeout(() => void this.#publishState(), delay);
  }

  #cancelPublication(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  async #publishState(): Promise<void> {
    this.#timer = undefined;
    this.#isPublishing = true;
    try {
      this.#frame ??= this.#createFrame();
      await this.#frame.loaded;
      this.#failures = 0;
      if (!this.#isWanted) return;
      this.#applyBounds();
      this.#published = this.#state;
      this.#frame.send("browser-chat-overlay:state-changed", this.#state);
      this.#frame.show();
    } catch (error) {
      if (this.#failures++ === 0 && this.#isWanted)
        log("browser-panel", "The chat overlay did not open:", error);
      this.#closeFrame();
    } finally {
      this.#isPublishing = false;
      this.#schedulePublication();
    }
  }

  #createFrame(): ChildFrame {
    const frame = this.#makeFrame();
    frame.handle("browser-chat-overlay:get-state", () => this.#state);
    frame.handle("browser-chat-overlay:submit", (submission: unknown) => {
      this.#window.send("browser-chat-overlay:submission", submission);
    });
    frame.handle("browser-chat-overlay:set-content-size", ({ width, height }: OverlayContentSize) => {
      if (!Number.isFinite(width) || !Number.isFinite(height)) return;
      this.#contentSize = { width: Math.max(0, Math.round(width)), height: Math.max(1, Math.round(height)) };
      this.#applyBounds();
    });
    return frame;
  }

  #closeFrame(): void {
    this.#frame?.close();
    this.#frame = undefined;
    this.#bounds = undefined;
  }

  #applyBounds(): void {
    const { bounds: target, latestMessageGroup } = this.#state;
    if (!this.#frame || !target) return;
    const bounds = calculateBrowserChatOverlayBounds(target, this.#contentSize, latestMessageGroup !== null);
    if (isDeepStrictEqual(bounds, this.#bounds)) return;
    this.#bounds = bounds;
    this.#frame.setBounds(bounds);
  }
}
