import type { Protocol } from "devtools-protocol";
import type { Rectangle } from "../../shared/Rectangle.ts";
import { Signal } from "../../shared/Signal.ts";
import type { PageTarget, ViewProcess } from "./ViewProcess.ts";

export interface PageMetrics {
  /** The width and height of the picture, in its own pixels. */
  width: number;
  height: number;
  /** How many pixels of the picture stand for one CSS pixel of the page. */
  scale: number;
}

/**
 * The highest pixel density of a page. The browser draws an invisible window frame around each page in the same
 * density, which is wasted work.
 */
const MAX_DENSITY = 4;
const SCREEN_SIDE = 4000;

let screens = 0;

/**
 * The size and sharpness in which a page is drawn.
 *
 * The browser draws a page with the density of the screen that its window is on, whatever density is emulated. So the
 * window gets a virtual screen of its own, which takes on the density that is needed. Older browsers can't do that.
 * There the page is drawn enlarged, which is as sharp except in frames of other sites.
 */
export class PageSurface {
  readonly resized = new Signal();
  /** How many pixels of the picture stand for one unit of mouse coordinates. */
  density = 1;
  readonly #process: ViewProcess;
  readonly #target: PageTarget;
  readonly #home: Promise<{ windowId: number; density: number }>;
  #metrics: PageMetrics | undefined;
  /** The id of the window's own screen. */
  #screen: Promise<string | undefined> | undefined;

  constructor(process: ViewProcess, target: PageTarget) {
    this.#process = process;
    this.#target = target;
    this.#home = Promise.all([
      process.connection.send<{ windowId: number }>("Browser.getWindowForTarget", {
        targetId: target.targetId,
      }),
      target.session.send<Protocol.Runtime.EvaluateResponse>("Runtime.evaluate", {
        expression: "devicePixelRatio",
      }),
    ]).then(([{ windowId }, { result }]) => ({ windowId, density: result.value }));
  }

  async set(metrics: PageMetrics): Promise<void> {
    if (JSON.stringify(metrics) === JSON.stringify(this.#metrics)) return;
    this.#metrics = metrics;
    await this.#apply(metrics);
  }

  async #apply(metrics: PageMetrics): Promise<void> {
    const { width, height, scale } = metrics;
    const { session } = this.#target;
    const home = await this.#home;
    const wanted = Math.min(Math.max(scale, 1), MAX_DENSITY);
    // A screen on macOS has a whole number as its density.
    const possible = process.platform === "darwin" ? Math.floor(wanted) : wanted;
    if (possible !== home.density) this.#screen ??= this.#moveToOwnScreen();
    const screenId = await this.#screen;
    if (metrics !== this.#metrics) return;
    const density = screenId ? possible : home.density;
    const changes = screenId !== undefined && density !== this.density;
    this.density = density;
    const resize = () =>
      session.send("Emulation.setVisibleSize", {
        width: Math.ceil(width / density),
        height: Math.ceil(height / density),
      });
    await Promise.all([
      session.send("Emulation.setDeviceMetricsOverride", {
        width: Math.ceil(width / scale),
        height: Math.ceil(height / scale),
        deviceScaleFactor: scale,
        scale: scale / density,
        mobile: false,
        dontSetVisibleSize: true,
        // Sites would take a small screen for a phone's and show their mobile layout.
        screenWidth: 1920,
        screenHeight: 1080,
      }),
      resize(),
      changes &&
        this.#process.connection.send("Emulation.updateScreen", {
          screenId,
          devicePixelRatio: density,
          // Without them, it would grow by a pixel each time.
          width: SCREEN_SIDE,
          height: SCREEN_SIDE,
        }),
      // The new density has given the page the size of its window. A page that is still busy with the size from above
      // skips that one, and the user does not see it.
      changes && resize(),
    ]);
    this.resized.emit();
  }

  /** The new screen has the density of the first one, so the page looks the same until both are set anew. */
  async #moveToOwnScreen(): Promise<string | undefined> {
    const { connection } = this.#process;
    const { windowId, density } = await this.#home;
    const left = ++screens * SCREEN_SIDE;
    try {
      const { screenInfo } = await connection.send<Protocol.Emulation.AddScreenResponse>(
        "Emulation.addScreen",
        { left, top: 0, width: SCREEN_SIDE, height: SCREEN_SIDE, devicePixelRatio: density },
      );
      const screenId = screenInfo.id;
      void this.#target.session.ended.then(() =>
        connection.send("Emulation.removeScreen", { screenId }).catch(() => {}),
      );
      await connection.send("Emulation.updateScreen", { screenId });
      // Small, but high enough that its frame leaves room for the page at each density. A page without any height, and
      // not on a stage, is never drawn.
      await connection.send("Browser.setWindowBounds", {
        windowId,
        bounds: { left, top: 0, width: 500, height: 600 },
      });
      this.density = density;
      return screenId;
    } catch {
      return undefined;
    }
  }

  async capture(area?: Rectangle): Promise<Buffer> {
    const before = this.#metrics;
    const { data } = await this.#target.session.send<Protocol.Page.CaptureScreenshotResponse>(
      "Page.captureScreenshot",
      area && { clip: { ...area, scale: 1 }, captureBeyondViewport: true },
    );
    // The browser has now restored the size from before the capture. If that has changed meanwhile, it is set again.
    if (this.#metrics && this.#metrics !== before) await this.#apply(this.#metrics);
    return Buffer.from(data, "base64");
  }
}
