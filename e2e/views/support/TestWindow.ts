import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { findBrowser } from "../../../desktop/browser/findBrowser.ts";
import type { View, ViewStage } from "../../../desktop/views/View.ts";
import { ViewBrowser } from "../../../desktop/views/ViewBrowser.ts";
import { AppWindow } from "../../../desktop/window/AppWindow.ts";
import { PageFiles } from "../../../desktop/window/PageFiles.ts";
import type { Rectangle } from "../../../shared/Rectangle.ts";
import { PATIENCE_MS } from "../../support/patience.ts";
import { until } from "../../support/TestHost.ts";

const ORIGIN = "https://app.test.localhost";
const tokens = join(import.meta.dirname, "..", "..", "..", "frontend", "styles", "tokens.css");

export interface TestWindowOptions {
  /** A real window on that screen; without it a headless one. */
  display?: string;
  /** The screen's density. */
  scale?: number;
  bounds?: Rectangle;
  closedPorts?: number[];
  /** More of the window's own page. */
  body?: string;
}

/** The desktop layer without the product: a window with one field, and a stage beside it. */
export class TestWindow {
  readonly folder = mkdtempSync(join(tmpdir(), "tavo-views-"));
  readonly pagesFolder = join(this.folder, "pages");
  readonly bounds: Rectangle;
  readonly window: AppWindow;
  views: ViewBrowser;
  stage: ViewStage;
  page!: Page;
  /** Playwright's hold on the window's browser. */
  browser!: Browser;
  readonly #options: TestWindowOptions;

  private constructor(options: TestWindowOptions) {
    const { display, scale = 1, bounds = { x: 200, y: 40, width: 800, height: 600 }, body = "" } = options;
    this.#options = options;
    this.bounds = bounds;
    mkdirSync(this.pagesFolder);
    for (const name of ["bridge.js", "layers.js", "viewPage.js", "viewWrappers.js"]) {
      copyFileSync(join(process.env.TAVO_TEST_PAGES ?? "", name), join(this.pagesFolder, name));
    }
    copyFileSync(tokens, join(this.pagesFolder, "tokens.css"));
    writeFileSync(
      join(this.pagesFolder, "index.html"),
      `<!doctype html><html lang="zh-CN"><meta name="google" content="notranslate"><link rel="stylesheet" href="/tokens.css">
       <body style="font-family: sans-serif"><textarea id="own" cols="16"></textarea>${body}`,
    );
    this.window = new AppWindow({
      browser: {
        program: this.#program(scale, display),
        profile: join(this.folder, "window"),
        headless: !display,
        debugPort: 0,
      },
      name: "Test",
      origin: ORIGIN,
      pages: new PageFiles(
        this.pagesFolder,
        "style-src 'self' 'unsafe-inline'; frame-src https://*.test.localhost",
      ),
      script: () => this.bridge,
      width: bounds.x + bounds.width + 60,
      height: bounds.y + bounds.height + 160,
      minWidth: 100,
      minHeight: 100,
    });
    this.views = this.#createViews();
    this.stage = this.#createStage();
  }

  static async open(options: TestWindowOptions = {}): Promise<TestWindow> {
    const test = new TestWindow(options);
    void test.window.open();
    await test.window.ready();
    const portFile = join(test.folder, "window", "DevToolsActivePort");
    await until(() => existsSync(portFile) && readFileSync(portFile, "utf8").includes("\n"));
    const port = Number.parseInt(readFileSync(portFile, "utf8"), 10);
    test.browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, {
      noDefaults: true,
      isLocal: true,
      timeout: PATIENCE_MS,
    });
    test.browser.contexts()[0]?.setDefaultTimeout(PATIENCE_MS);
    test.page = test.browser.contexts()[0]?.pages()[0] as Page;
    test.page.on("dialog", () => {});
    return test;
  }

  get bridge(): string {
    return `(() => { const windowMaterial = "solid";\n${readFileSync(join(this.pagesFolder, "bridge.js"), "utf8")}\n})();`;
  }

  /** Screen, density and key store are the business of the browser's start, not of the layer. */
  #program(scale?: number, display?: string): string {
    const browser = findBrowser() ?? "";
    if (process.platform !== "linux") return browser;
    const script = join(this.folder, scale ? "window.sh" : "views.sh");
    const env = `DBUS_SESSION_BUS_ADDRESS=unix:path=/nowhere DISPLAY=${display ?? ""} WAYLAND_DISPLAY=`;
    const density = scale ? `--force-device-scale-factor=${scale}` : "";
    writeFileSync(script, `#!/bin/sh\n${env} exec "${browser}" ${density} "$@"\n`);
    chmodSync(script, 0o755);
    return script;
  }

  #createViews(): ViewBrowser {
    const { pages } = this.window;
    return new ViewBrowser({
      program: this.#program(),
      profile: join(this.folder, "views"),
      downloadsFolder: join(this.folder, "downloads"),
      closedPorts: this.#options.closedPorts ?? [],
      scripts: () => ({ helper: pages.script("viewPage.js"), wrappers: pages.script("viewWrappers.js") }),
      userAgent: () => this.window.evaluate<string>("navigator.userAgent"),
      debugPort: 0,
    });
  }

  /** As when the system brings an address to one of the browsers: no page of ours has opened it. */
  async bring(url: string, browser: "window" | "views"): Promise<void> {
    const [port] = readFileSync(join(this.folder, browser, "DevToolsActivePort"), "utf8").split("\n");
    await fetch(`http://127.0.0.1:${port}/json/new?${url}`, { method: "PUT" });
  }

  #createStage(): ViewStage {
    const stage = this.views.stageIn(this.window);
    stage.setBounds(this.bounds);
    return stage;
  }

  /** Of the browser behind the views. */
  async askViews<Answer>(method: string, params = {}): Promise<Answer> {
    const answer = Promise.withResolvers<string>();
    const relay = await this.views.relay(answer.resolve);
    relay.receive(JSON.stringify({ id: 1, method, params }));
    const { result } = JSON.parse(await answer.promise);
    relay.close();
    return result;
  }

  /** As a quit and a new start do. */
  async restartViews(): Promise<void> {
    await this.views.close();
    this.views = this.#createViews();
  }

  /** A new view on the stage in place of the last one, with its page loaded and seen. */
  async show(url: string): Promise<View> {
    const before = this.stage.view;
    before?.close();
    if (before) await this.page.locator("tavo-layers canvas").waitFor({ state: "hidden" });
    const view = this.views.createView();
    this.stage.show(view);
    await view.load(url);
    await this.page.locator("tavo-layers canvas").waitFor();
    await settle(view);
    return view;
  }

  /** Where a point of an element of the view's page is in the window's page; its middle unless told. */
  async pointOf(view: View, selector: string, across = 0.5): Promise<[number, number]> {
    const box = await view.evaluate<Rectangle>(
      `document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect().toJSON()`,
    );
    return [
      this.bounds.x + (box.x + box.width * across) * view.zoom,
      this.bounds.y + (box.y + box.height / 2) * view.zoom,
    ];
  }

  async click(
    view: View,
    selector: string,
    options: Parameters<Page["mouse"]["click"]>[2] = {},
  ): Promise<void> {
    await this.page.mouse.click(...(await this.pointOf(view, selector)), options);
  }

  /** Of the middle of the picture, for pages of one pure colour. */
  colourOnStage(): Promise<string | undefined> {
    return this.window.evaluate(`(${sampleStage})()`);
  }

  async close(): Promise<void> {
    await this.browser.close();
    await Promise.all([this.views.close(), this.window.close()]);
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** A page takes the mouse once it has been drawn. */
export async function settle(view: View): Promise<void> {
  await view.evaluate("new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))");
}

function sampleStage(): string {
  const canvas = document.querySelector("tavo-layers")?.shadowRoot?.querySelector("canvas");
  const sample = new OffscreenCanvas(1, 1).getContext("2d");
  if (!canvas?.checkVisibility() || !sample) return "none";
  sample.drawImage(canvas, -canvas.width / 2, -canvas.height / 2);
  const { data } = sample.getImageData(0, 0, 1, 1);
  return ["red", "green", "blue"].filter((_, channel) => (data[channel] ?? 0) > 200).join("+");
}
