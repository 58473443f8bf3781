/*
 * Runs three local servers whose routes work on one shared `CloudState`, which a test can also
 * read and change through `state`. `start` opens the servers, and the private constructor puts the
 * routes on them. `env` then tells a host where they are, `refusals` gathers what they turned
 * down, and `stop` closes them all.
 */
import { serveAccounts } from "./accountService.ts";
import { CloudState } from "./cloudState.ts";
import { serveDigitalHumans } from "./digitalHumanService.ts";
import { serveKnowledge } from "./knowledgeService.ts";
import { PAYMENT_PATH, servePayments } from "./paymentPage.ts";
import { StandIn } from "./StandIn.ts";
import { serveTokens } from "./tokenService.ts";

/** The maker's account service, token service and payment page. Add a route with `cloud.account.route`. */
export class TestCloud {
  readonly state = new CloudState();
  readonly account: StandIn;
  readonly token: StandIn;
  readonly payment: StandIn;

  private constructor(account: StandIn, token: StandIn, payment: StandIn) {
    this.account = account;
    this.token = token;
    this.payment = payment;
    // A `StandIn` keeps one route for each path, so a path registered twice on `account` belongs
    // to the later call.
    serveAccounts(account, this.state);
    serveKnowledge(account, this.state);
    serveDigitalHumans(account, this.state);
    serveTokens(token, this.state);
    servePayments(payment, this.state);
  }

  /** `model` plays the hosted models. */
  static async start(model?: { url: string }): Promise<TestCloud> {
    // The servers must listen before the constructor runs, since each `StandIn` reads its port
    // when it is made.
    const cloud = new TestCloud(await StandIn.start(), await StandIn.start(), await StandIn.start());
    // Can follow the registration of the routes, because the model configuration reads the address
    // at each request.
    if (model) cloud.state.modelAddress = `${model.url}/v1`;
    return cloud;
  }

  get standIns(): StandIn[] {
    return [this.account, this.token, this.payment];
  }

  /** For the start of a host. */
  get env(): Record<string, string> {
    return {
      TAVOAGENT_ACCOUNT_BASE_URL: this.account.url,
      TAVOAGENT_TOKEN_BASE_URL: this.token.url,
      TAVOAGENT_PAYMENT_BASE_URL: this.payment.url + PAYMENT_PATH,
    };
  }

  /** Expect it to be empty. */
  get refusals(): string[] {
    return this.standIns.flatMap(({ refusals }) => refusals);
  }

  async stop(): Promise<void> {
    await Promise.all(this.standIns.map((standIn) => standIn.stop()));
  }
}
