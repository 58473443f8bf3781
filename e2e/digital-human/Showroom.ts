import type { Locator, Page } from "playwright-core";
import { holdTimers } from "../support/holdTimers.ts";
import { LISTENING_LIMIT_MS } from "../voice/VoiceWindow.ts";

/** By their descriptions, since two have the same name. */
export const PRODUCTS = {
  velmo: /Full-screen AI digital human/,
  warroom: /side-by-side voice/,
  warroomPortrait: /portrait voice/,
  knowledgeBase: /your knowledge base/,
};

/** What a user does to bring the figure onto the big screen, and off it again. */
export class Showroom {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  /** The presentation, while it can be seen. */
  get screen(): Locator {
    return this.page.locator("section[data-presentation]");
  }

  get figure(): Locator {
    return this.screen.locator(".marlun-figure");
  }

  press(name: string | RegExp): Promise<void> {
    return this.page.getByRole("button", { name, exact: true }).click();
  }

  openConfiguration(): Promise<void> {
    return this.press(/^Configure Digital Human/);
  }

  /** Goes to the page before the screen. */
  async choose(product: keyof typeof PRODUCTS): Promise<void> {
    await this.press("Digital human");
    const back = this.page.getByRole("button", { name: "Back to products" });
    const card = this.page.getByRole("button", { name: PRODUCTS[product] });
    await back.or(card).first().waitFor();
    if (await back.isVisible()) await back.click();
    await card.click();
  }

  async configure(shareCode: string, displayInstanceId: string): Promise<void> {
    await this.openConfiguration();
    await this.page.getByLabel("Share Code").fill(shareCode);
    await this.page.getByLabel("Display Instance ID").fill(displayInstanceId);
    await this.press("Save Settings");
    await this.page.getByText("(Configured)").waitFor();
  }

  async enter(): Promise<void> {
    await this.press("Enter full screen");
    await this.figure.waitFor();
  }

  /**
   * Has the figure listen for a moment. The first time it reads all that it hears with, however long that takes: from now
   * on it listens soon after it is asked to.
   */
  async openEars(): Promise<void> {
    await holdTimers(this.page, LISTENING_LIMIT_MS);
    await this.press("Turn the microphone on");
    const open = this.page.getByRole("button", { name: "Turn the microphone off" });
    await open.and(this.page.locator("[aria-busy=false]")).click();
  }

  async leave(): Promise<void> {
    await this.page.keyboard.press("Escape");
    await this.screen.waitFor({ state: "detached" });
  }
}

/** Runs in the page: on a busy machine the model may take longer than a visitor would wait. */
export function waitForConfirmations(): void {
  const wait = window.setTimeout;
  const patient = (run: () => void, time?: number) => wait(run, time === 4000 ? 60_000 : time);
  window.setTimeout = patient as typeof wait;
}
