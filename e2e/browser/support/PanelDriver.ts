import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { BrowserPanelRequests } from "../../../shared/browserPanel.ts";
import { seedConversations } from "../../support/seedConversations.ts";
import { reload, type TestHost } from "../../support/TestHost.ts";
import { COLOURS } from "./TestSite.ts";

/** Runs in a window's page: the name of the colour in the middle of the web page that is on screen. */
export const COLOUR_ON_SCREEN = `(() => {
  const canvas = document.querySelector("tavo-layers")?.shadowRoot.querySelector("canvas");
  if (!canvas?.checkVisibility({ visibilityProperty: true }) || canvas.width === 0) return "none";
  const copy = new OffscreenCanvas(1, 1).getContext("2d");
  copy.drawImage(canvas, canvas.width / 2, canvas.height / 2, 1, 1, 0, 0, 1, 1);
  const [r, g, b, opacity] = [...copy.getImageData(0, 0, 1, 1).data].map((part) => (part > 127 ? 255 : 0));
  if (opacity === 0) return "none";
  return Object.entries(${JSON.stringify(COLOURS)}).find(([, colour]) => colour === [r, g, b].join())?.[0] ?? "other";
})()`;

/** The workbench of a window and the browser in it, as their user works them. */
export class PanelDriver {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  /** The main window of a host that has conversations with these titles, which are also their ids. */
  static async withConversations(host: TestHost, titles: string[]): Promise<PanelDriver> {
    await seedConversations(
      host,
      titles.map((id) => ({ id })),
    );
    return PanelDriver.reloaded(await host.page());
  }

  static async reloaded(page: Page): Promise<PanelDriver> {
    await reload(page);
    // The panel unfolds for a new tab once the workbench has started, which then looks for unsaved edits. The page
    // itself knows whether it has: an answer that is still on its way may be the earlier page's.
    await page.waitForFunction(() =>
      performance.getEntriesByType("resource").some(({ name }) => name.includes("unsaved-edits")),
    );
    return new PanelDriver(page);
  }

  get address() {
    return this.page.getByRole("textbox", { name: "Address", exact: true });
  }

  get area() {
    return this.page.locator("[data-page-area]");
  }

  button(name: string) {
    return this.page.getByRole("button", { name, exact: true }).first();
  }

  tab(name: string) {
    return this.page.getByRole("tab", { name, exact: true });
  }

  conversation(title: string) {
    return this.page.getByRole("navigation").getByRole("button", { name: title }).first();
  }

  /** Opens a conversation and its panel, which then holds one blank tab if it held none. */
  async openIn(title: string): Promise<void> {
    await this.turnTo(title);
    await this.open();
  }

  async open(): Promise<void> {
    await this.button("Open the workbench").click();
    const tab = this.page.getByRole("tab").first();
    const offer = this.page.getByRole("button", { name: /^Browser/ });
    await tab.or(offer).waitFor();
    if (await offer.isVisible()) await offer.click();
    await tab.waitFor();
  }

  async turnTo(title: string): Promise<void> {
    await this.conversation(title).click();
    await expect.poll(async () => (await this.ask("getState")).conversationId).toBe(title);
  }

  async go(address: string): Promise<void> {
    await this.address.fill(address);
    await this.address.press("Enter");
  }

  async goInNewTab(address: string): Promise<void> {
    const count = await this.page.getByRole("tab").count();
    await this.button("Open a new tab").click();
    await this.frame("menu").getByRole("menuitem", { name: "Browser", exact: true }).click();
    await this.page.getByRole("tab").nth(count).waitFor();
    await this.go(address);
  }

  /** The titles in their order, the selected one in brackets. */
  rail(): Promise<string> {
    return this.page
      .getByRole("tab")
      .evaluateAll((tabs: HTMLElement[]) =>
        tabs.map((tab) => (tab.ariaSelected === "true" ? `[${tab.title}]` : tab.title)).join(" "),
      );
  }

  async shows(colour: keyof typeof COLOURS | "none" | "other"): Promise<void> {
    await expect.poll(() => this.page.evaluate(COLOUR_ON_SCREEN)).toBe(colour);
  }

  async clickPage(): Promise<void> {
    const { x, y } = (await this.area.boundingBox()) as { x: number; y: number };
    await this.page.mouse.click(x + 60, y + 300);
  }

  /** Calls the page's bridge, as the workbench would. */
  ask<Name extends keyof BrowserPanelRequests>(name: Name, ...args: Parameters<BrowserPanelRequests[Name]>) {
    const call = `__TAVOAGENT_BROWSER__.${name}(...${JSON.stringify(args)})`;
    return this.page.evaluate(call) as ReturnType<BrowserPanelRequests[Name]>;
  }

  /** The page of a menu or of the overlay. */
  frame(kind: "menu" | "overlay") {
    return this.page.frameLocator(`iframe[src^="https://${kind}."]`);
  }
}
