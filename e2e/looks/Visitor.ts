import type { ElementHandle, Locator, Page, Request } from "playwright-core";
import { PAGE_ORIGIN } from "../../shared/pages.ts";
import { PATIENCE_MS } from "../support/patience.ts";
import { reload, until } from "../support/TestHost.ts";
import type { Screen } from "./screens.ts";
import { inBothLanguages } from "./words.ts";

const ROLES = ["button", "tab", "radio", "menuitem", "treeitem", "link"] as const;

const DIALOGS = "[role=dialog], [role=alertdialog], [role=menu]";
/** What lies over a page, or beside a list, until Escape closes it. */
const LAYERS = `${DIALOGS}, main aside[aria-label]`;

/** Goes through the screens with the keyboard alone, in either language. */
export class Visitor {
  readonly page: Page;
  /** For each open layer what had the keyboard when it opened. */
  readonly #openers: ElementHandle<Element>[] = [];

  /** Of the page's own files: what draws a screen is read when it is first shown. */
  readonly #reading = new Set<Request>();

  constructor(page: Page) {
    this.page = page;
    page.on("request", (request) => request.url().startsWith(PAGE_ORIGIN) && this.#reading.add(request));
    for (const end of ["requestfinished", "requestfailed"] as const)
      page.on(end as "requestfinished", (request) => this.#reading.delete(request));
  }

  /** Each step waits until the one before it has come to rest; one that never does is an error. */
  async open(path: Screen): Promise<void> {
    for (const [step, name] of path.entries()) {
      // The sidebar stands before the page, and a dialog after what it covers.
      const controls = this.#controls(name);
      const control = step === 0 ? controls.first() : controls.last();
      await control.focus();
      const opener = await control.elementHandle();
      const role = await control.getAttribute("role");
      await this.page.keyboard.press(role === "radio" ? "Space" : "Enter");
      await this.settle();
      if (opener && (await this.page.locator(LAYERS).count()) > this.#openers.length)
        this.#openers.push(opener);
      // A handle keeps its element, and all around it, in the page's memory.
      else await opener?.dispose();
    }
  }

  /** Closes with Escape what is open. Each layer must give the keyboard back to what opened it. */
  async leave(): Promise<void> {
    await this.settle();
    // A tooltip takes the first Escape for itself.
    const tooltip = this.page.locator("[data-slot=tooltip-content]");
    if (await tooltip.count()) {
      await this.page.keyboard.press("Escape");
      await tooltip.first().waitFor({ state: "detached" });
    }
    while (this.#openers.length > 0) {
      const opener = this.#openers.pop() as ElementHandle<Element>;
      await this.page.keyboard.press("Escape");
      await this.page.waitForFunction(
        ([layers, count, opener]) =>
          document.querySelectorAll(layers).length === count && document.activeElement === opener,
        [LAYERS, this.#openers.length, opener] as const,
      );
      await opener.dispose();
    }
  }

  /** Loads the page anew, whatever is open and however broken it is. */
  async startAnew(language?: string): Promise<void> {
    this.#openers.length = 0;
    await this.page.unrouteAll();
    await this.page.evaluate((language) => {
      const stored = JSON.parse(localStorage.getItem("tavo-settings") ?? "{}");
      if (language) stored.state = { ...stored.state, language };
      localStorage.setItem("tavo-settings", JSON.stringify(stored));
    }, language);
    await reload(this.page);
  }

  /** Whatever the page asks for from now on fails. */
  async breakHost(): Promise<void> {
    const json = { success: false, error: { code: "EIO", message: "The disk could not be read" } };
    await this.page.route(/^http:\/\/(127\.0\.0\.1|\w+\.localhost):/, (route) =>
      route.fulfill({ status: 500, json, headers: { "access-control-allow-origin": "*" } }),
    );
  }

  /** Nothing loads any more, and nothing moves. */
  async settle(): Promise<void> {
    do {
      await until(() => this.#reading.size === 0);
      await this.page.evaluate(async (patienceMs) => {
        const nextFrame = () => new Promise(requestAnimationFrame);
        const isBusy = () =>
          document.querySelector("[role=status][aria-label], [aria-busy=true], .animate-spin") ||
          document.getAnimations().some(({ playState, effect }) => {
            return playState === "running" && effect?.getTiming().iterations !== Infinity;
          });
        const end = Date.now() + patienceMs;
        for (let quietFrames = 0; quietFrames < 3; quietFrames = isBusy() ? 0 : quietFrames + 1) {
          if (Date.now() > end) throw new Error("The screen does not come to rest");
          await nextFrame();
        }
      }, PATIENCE_MS);
    } while (this.#reading.size > 0);
  }

  /** Selects what the screen is about. */
  async topmostArea(): Promise<string> {
    return (await this.page.locator(DIALOGS).count()) > 0 ? DIALOGS : "main";
  }

  /** With the sidebar's button, also from under a dialog: code and workbooks ask the settings for the theme. */
  async wear(theme: "light" | "dark"): Promise<void> {
    const name = inBothLanguages(`Switch to ${theme}`);
    const button = this.page.getByRole("button", { name, includeHidden: true });
    if (await button.count()) await button.dispatchEvent("click");
    // Some colours take a moment to change.
    await this.settle();
  }

  #controls(name: string | RegExp): Locator {
    const pattern = typeof name === "string" ? inBothLanguages(name) : name;
    const [first, ...others] = ROLES.map((role) => this.page.getByRole(role, { name: pattern }));
    return others.reduce((all, each) => all.or(each), first as Locator);
  }
}
