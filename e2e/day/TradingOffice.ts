import type { Locator, Page } from "playwright-core";
import { SystemPrograms } from "../browser/support/SystemPrograms.ts";
import { TestSite } from "../browser/support/TestSite.ts";
import { ScriptsByTask } from "../subagents/support/ScriptsByTask.ts";
import type { CloudAccount } from "../support/cloud/cloudState.ts";
import { TestCloud } from "../support/cloud/TestCloud.ts";
import { answeredBy, TEST_KEY } from "../support/connectModel.ts";
import { MAIL_PASSWORD, MailServers } from "../support/mail/MailServers.ts";
import { ModelServer } from "../support/modelServer/ModelServer.ts";
import { TestPlatforms } from "../support/platforms/TestPlatforms.ts";
import { TestHost } from "../support/TestHost.ts";
import { SKILL_KEY, TradeDataServer } from "../support/TradeDataServer.ts";

/** The program's window with everything around it that a trader works with in a day. */
export class TradingOffice {
  host!: TestHost;
  page!: Page;
  model!: ModelServer;
  cloud!: TestCloud;
  mail!: MailServers;
  trade!: TradeDataServer;
  platforms!: TestPlatforms;
  site!: TestSite;
  scripts!: ScriptsByTask;
  account!: CloudAccount;
  readonly programs = new SystemPrograms();
  #earlierOutput = "";

  async open(): Promise<void> {
    [this.model, this.mail, this.trade, this.platforms, this.site] = await Promise.all([
      ModelServer.start(),
      MailServers.start(),
      TradeDataServer.start(),
      TestPlatforms.start(),
      TestSite.start(),
    ]);
    this.cloud = await TestCloud.start(this.model);
    this.scripts = new ScriptsByTask(this.model);
    this.account = this.cloud.state.addAccount({ skillKey: SKILL_KEY, wallet: this.cloud.state.addWallet() });
    this.site.page(
      "/",
      "<title>Lumo Berlin</title><h1>Lumo</h1><p>We import pendant lamps. buy@lumo.example</p>",
    );
    await this.start();
  }

  /** Also starts the program again on what it has left. */
  async start(): Promise<void> {
    this.#earlierOutput += this.host?.output ?? "";
    const hosts = [
      answeredBy(this.model).TAVOAGENT_VENDOR_HOSTS,
      this.platforms.vendorHosts,
      `lumo.example=${this.site.origin}`,
    ];
    this.host = await TestHost.start({
      window: "headless",
      home: this.host?.home,
      env: {
        ...this.programs.env,
        ...this.mail.env,
        ...this.cloud.env,
        ...this.trade.env,
        TAVOAGENT_VENDOR_HOSTS: hosts.join(" "),
        TAVOAGENT_AGENT_BROWSER: "",
      },
    });
    this.page = await this.host.page();
    await this.page.locator("#tavo-boot:not(.is-leaving)").waitFor({ state: "detached" });
  }

  /** All that the program has written to its terminal today. */
  get output(): string {
    return this.#earlierOutput + this.host.output;
  }

  get refusals(): string[] {
    return [this.model, this.cloud, this.trade].flatMap(({ refusals }) => refusals);
  }

  /** Whatever opens an account, a mailbox, a service or the program itself. */
  get secrets(): string[] {
    const { password, token = "", wallet } = this.account;
    const { botToken } = this.platforms.slack;
    const keys = [SKILL_KEY, wallet?.key ?? "", TEST_KEY];
    return [password, token, ...keys, MAIL_PASSWORD, botToken, this.host.apiToken];
  }

  async close(): Promise<void> {
    await this.host?.dispose();
    const servers = [this.model, this.mail, this.trade, this.platforms, this.site, this.cloud, this.programs];
    await Promise.all(servers.map((server) => ("stop" in server ? server.stop() : server.remove())));
  }

  readonly press = (name: string | RegExp, within: Page | Locator = this.page): Promise<void> =>
    within.getByRole("button", { name, exact: true }).last().click();

  readonly sees = (text: string | RegExp, within: Page | Locator = this.page): Promise<void> =>
    within.getByText(text).first().waitFor();

  /** Sends what stands in the composer, and waits for the end of the run. */
  readonly send = async (answer: string): Promise<void> => {
    await this.page.locator("main .composer-editor").press("Enter");
    await this.sees(answer, this.page.locator(".message-list"));
    await this.page.getByRole("button", { name: "Stop", exact: true }).waitFor({ state: "detached" });
  };

  readonly say = async (text: string, answer: string): Promise<void> => {
    await this.page.locator("main .composer-editor").pressSequentially(text);
    await this.send(answer);
  };
}
