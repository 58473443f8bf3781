import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect } from "vitest";
import { invokeCommand } from "../../shared/api/commands.ts";
import { allRest } from "../support/chatWindow.ts";
import { TestCloud } from "../support/cloud/TestCloud.ts";
import { answeredBy } from "../support/connectModel.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestHost, until } from "../support/TestHost.ts";

/** The program's window with the maker's services and a model, for all tests of one file. */
export class AccountWindow {
  model!: ModelServer;
  cloud!: TestCloud;
  host!: TestHost;
  page!: Page;

  readonly #env: Record<string, string>;

  constructor({ withServices = true, env = {} as Record<string, string> } = {}) {
    this.#env = env;
    beforeAll(async () => {
      this.model = await ModelServer.start();
      this.cloud = await TestCloud.start(this.model);
      await this.#open(withServices);
    });
    afterEach(() => expect([...this.cloud.refusals, ...this.model.refusals]).toEqual([]));
    afterAll(async () => {
      await this.host.dispose();
      await Promise.all([this.cloud.stop(), this.model.stop()]);
    });
  }

  /** On the same home; a host that is still running is quit first. */
  async restart(): Promise<void> {
    await this.host.quit();
    await this.#open(true, this.host.home);
  }

  async #open(withServices: boolean, home?: string): Promise<void> {
    const env = { ...answeredBy(this.model), ...(withServices && this.cloud.env), ...this.#env };
    this.host = await TestHost.start({ window: "headless", home, env });
    this.page = await this.host.page();
    await this.page.locator("#tavo-boot:not(.is-leaving)").waitFor({ state: "detached" });
  }

  /** The last of that name: dialogs stand after what they cover. */
  press(name: string): Promise<void> {
    return this.page.getByRole("button", { name, exact: true }).last().click();
  }

  sees(text: string | RegExp): Promise<void> {
    return this.page.getByText(text).first().waitFor();
  }

  async say(text: string): Promise<void> {
    const composer = this.page.locator(".composer-editor");
    await composer.fill(text);
    await composer.press("Enter");
  }

  /** Sends a message and waits for the end of its run. */
  async converse(
    answer: string,
    usage?: { input: number; output: number; cacheRead?: number },
  ): Promise<void> {
    this.model.play({ steps: [answer], usage });
    await this.say("Hello");
    await this.sees(answer);
    await this.runEnded();
  }

  runEnded(): Promise<void> {
    return allRest(this.page);
  }

  async chooseModel(current: string, chosen: string): Promise<void> {
    await this.page.getByRole("button", { name: current }).last().click();
    await this.page.getByRole("dialog").getByText(chosen).last().click();
  }

  /** The user comes back to the window after minutes, so that the sign-in is checked. */
  async comeBack(): Promise<void> {
    const checks = () => this.cloud.account.requestsTo("/api/authToken").length;
    const before = checks();
    // Again and again, since an earlier check that is just ending would count for this one.
    await until(async () => {
      if (checks() > before) return true;
      await this.page.evaluate(() => {
        const { now } = Date;
        Date.now = () => now() + 61_000;
        dispatchEvent(new Event("focus"));
        Date.now = now;
      });
      return false;
    });
  }

  async secret(key: string): Promise<unknown> {
    const answer = await this.host.call(invokeCommand, { cmd: "secret_get", args: { key } });
    return answer.success && answer.data;
  }
}
