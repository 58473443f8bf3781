import { DingTalkStandIn } from "./DingTalkStandIn.ts";
import { FeishuStandIn } from "./FeishuStandIn.ts";
import { PlatformServer } from "./PlatformServer.ts";
import { SlackStandIn } from "./SlackStandIn.ts";
import { WeComStandIn } from "./WeComStandIn.ts";

/** The chat platforms, as strict as the real ones about tokens and sizes. */
export class TestPlatforms {
  readonly server: PlatformServer;
  readonly feishu: FeishuStandIn;
  readonly dingtalk: DingTalkStandIn;
  readonly wecom: WeComStandIn;
  readonly slack: SlackStandIn;

  private constructor(server: PlatformServer) {
    this.server = server;
    this.feishu = new FeishuStandIn(server);
    this.dingtalk = new DingTalkStandIn(server);
    this.wecom = new WeComStandIn(server);
    this.slack = new SlackStandIn(server);
  }

  static async start(): Promise<TestPlatforms> {
    return new TestPlatforms(await PlatformServer.start());
  }

  /** Belongs into a host's TAVOAGENT_VENDOR_HOSTS. */
  get vendorHosts(): string {
    return this.server.vendorHosts;
  }

  stop(): Promise<void> {
    return this.server.stop();
  }
}
