/*
 * Registers the hooks of a suite in its constructor, so an instance has to be made while the suite
 * is being set up, not inside a test. The servers start first, then the host whose environment
 * points to them. After each test the refusals are checked and the mail accounts deleted; anything
 * else a test changes stays for the next, as they share one window.
 */
import type { Locator, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect } from "vitest";
import { deleteMailAccount, listMailAccounts } from "../../shared/api/mail.ts";
import { SystemPrograms } from "../browser/support/SystemPrograms.ts";
import { TestCloud } from "../support/cloud/TestCloud.ts";
import { answeredBy } from "../support/connectModel.ts";
import { JovServer } from "../support/mail/JovServer.ts";
import { answerOf, MailServers } from "../support/mail/MailServers.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { reload, TestHost } from "../support/TestHost.ts";

/** The program's window with a mail provider, the cloud and a model, for all tests of one suite. */
export class MailWindow {
  /** Links are opened by one of them. */
  readonly programs = new SystemPrograms();
  /**
   * This field and those below are unset until beforeAll has run, so tests may read them only from
   * within their bodies.
   */
  servers!: MailServers;
  model!: ModelServer;
  cloud!: TestCloud;
  jov!: JovServer;
  host!: TestHost;
  page!: Page;

  constructor() {
    beforeAll(async () => {
      // Looks up this.cloud only when called, so it can be handed over before the cloud has
      // started.
      const isSignedIn = (name: string, token: string) =>
        this.cloud.state.accounts.some((account) => account.loginName === name && account.token === token);
      [this.servers, this.model, this.cloud, this.jov] = await Promise.all([
        MailServers.start(),
        ModelServer.start(),
        TestCloud.start(),
        JovServer.start(isSignedIn),
      ]);
      await this.#open();
    });
    // Each test begins with no account, away from the Mail page.
    afterEach(async ({ task }) => {
      // A dialog that a failed test leaves open would fail all the others.
      if (task.result?.state === "fail") await reload(this.page);
      expect([...this.jov.refusals, ...this.model.refusals]).toEqual([]);
      await this.press("New chat");
      for (const { id } of await answerOf(this.host, listMailAccounts, {})) {
        await answerOf(this.host, deleteMailAccount, { id });
      }
    });
    afterAll(async () => {
      await this.host?.dispose();
      // After a failed start these may be unset, hence the optional calls. The host goes first
      // because it still uses the servers.
      await Promise.all([this.servers, this.model, this.cloud, this.jov].map((server) => server?.stop()));
      this.programs.remove();
    });
  }

  async restart(): Promise<void> {
    // The same home is opened again, so what was stored there remains. Both host and page are
    // replaced: locators taken earlier belong to the old window.
    await this.host.quit();
    await this.#open(this.host.home);
  }

  /** The last of that name: dialogs stand after what they cover. */
  press(name: string, within: Page | Locator = this.page): Promise<void> {
    return within.getByRole("button", { name, exact: true }).last().click();
  }

  async choose(choice: Locator, option: string): Promise<void> {
    await choice.click();
    await this.page.getByRole("menuitemradio", { name: option, exact: true }).click();
    // A menu still closing could catch the next click.
    await this.page.getByRole("menu").waitFor({ state: "detached" });
  }

  filter(name: string): Locator {
    return this.page.getByRole("group", { name }).getByRole("button");
  }

  /**
   * Without first(), a text that occurs twice would be an error.
   */
  sees(text: string | RegExp): Promise<void> {
    return this.page.getByText(text).first().waitFor();
  }

  async closeDialog(): Promise<void> {
    await this.press("Close", this.page.getByRole("dialog"));
    await this.page.getByRole("dialog").waitFor({ state: "detached" });
  }

  async #open(home?: string): Promise<void> {
    const { servers, cloud, model, jov, programs } = this;
    const env = {
      ...programs.env,
      ...servers.env,
      ...cloud.env,
      ...answeredBy(model),
      TAVOAGENT_JOV_BASE_URL: jov.url,
    };
    this.host = await TestHost.start({ window: "headless", home, env });
    this.page = await this.host.page();
    // A boot screen that is already leaving counts as gone.
    await this.page.locator("#tavo-boot:not(.is-leaving)").waitFor({ state: "detached" });
  }
}
