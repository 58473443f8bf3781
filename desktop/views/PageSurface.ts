import type { Protocol } from "devtools-protocol";
import type { Rectangle } from "../../shared/Rectangle.ts";
import { Signal } from "../../shared/Signal.ts";
import type { PageTarget, ViewProcess } from "./ViewProcess.ts";

export interface PageMetrics {
  /** The width of the picture in its own pixels, as the height below. */
  width: number;
  height: number;
  /** Pixels of the picture for each CSS pixel of the page. */
  scale: number;
}

/** The browser also draws a frame around each page, which nobody sees and which grows with the density. */
const MAX_DENSITY = 4;

/**
 * The size and sharpness in which a page is drawn. A picture has the density of the screen that the page's window
 * stands on, whatever density is emulated; so the window moves to a made-up screen that fits. Where there is none,
 * the page is drawn enlarged instead, which is as sharp except in frames of other sites.
 */
export class PageSurface {
  readonly resized = new Signal();
  /** Pixels of the picture for each unit in which the browser takes the mouse. */
  density = 1;
  readonly #process: ViewProcess;
  readonly #target: PageTarget;
  readonly #home: Promise<{ windowId: number; density: number }>;
  #metrics: PageMetrics | undefined;
  #screenLeft = 0;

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
    const screen = wanted === home.density ? undefined : await this.#process.screenOf(wanted);
    if (metrics !== this.#metrics) return;
    const { left, devicePixelRatio: density } = screen ?? { left: 0, devicePixelRatio: home.density };
    const moves = left !== this.#screenLeft;
    this.#screenLeft = left;
    this.density = density;
    await Promise.all([
      moves &&
        this.#process.connection.send("Browser.setWindowBounds", {
          windowId: home.windowId,
          bounds: { left, top: 0, width: 500, height: 300 },
        }),
      session.send("Emulation.setDeviceMetricsOverride", {
        width: Math.ceil(width / scale),
        height: Math.ceil(height / scale),
        deviceScaleFactor: scale,
        scale: scale / density,
        mobile: false,
        dontSetVisibleSize: true,
        // Sites take a small screen for a telephone's.
        screenWidth: 1920,
        screenHeight: 1080,
      }),
      session.send("Emulation.setVisibleSize", {
        width: Math.ceil(width / density),
        height: Math.ceil(height / density),
      }),
    ]);
    this.resized.emit();
  }

  async capture(area?: Rectangle): Promise<Buffer> {
    const before = this.#metrics;
    const { data } = await this.#target.session.send<Protocol.Page.CaptureScreenshotResponse>(
      "Page.captureScreenshot",
      area && { clip: { ...area, scale: 1 }, captureBeyondViewport: true },
    );
    // The browser puts back the size that it found when it began.
    if (this.#metrics && this.#metrics !== before) await this.#apply(this.#metrics);
    return Buffer.from(data, "base64");
  }
}
