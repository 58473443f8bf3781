import { DingTalkStandIn } from "./DingTalkStandIn.ts";
import { FeishuSocket } from "./FeishuSocket.ts";
import { FeishuStandIn } from "./FeishuStandIn.ts";
import { PlatformServer } from "./PlatformServer.ts";
import { PluginPlatform } from "./PluginPlatform.ts";
import { SlackStandIn } from "./SlackStandIn.ts";
import { WeChatStandIn } from "./WeChatStandIn.ts";
import { WeComStandIn } from "./WeComStandIn.ts";

/** The chat platforms, as strict as the real ones about tokens and sizes. */
export class TestPlatforms {
  readonly server: PlatformServer;
  readonly feishu: FeishuStandIn;
  readonly dingtalk: DingTalkStandIn;
  readonly wecom: WeComStandIn;
  readonly slack: SlackStandIn;
  readonly wechat: WeChatStandIn;
  readonly plugin: PluginPlatform;

  private constructor(server: PlatformServer, feishuSocket: FeishuSocket) {
    this.server = server;
    this.feishu = new FeishuStandIn(server, feishuSocket);
    this.dingtalk = new DingTalkStandIn(server);
    this.wecom = new WeComStandIn(server);
    this.slack = new SlackStandIn(server);
    this.wechat = new WeChatStandIn(server);
    this.plugin = new PluginPlatform(server);
  }

  static async start(): Promise<TestPlatforms> {
    return new TestPlatforms(await PlatformServer.start(), await FeishuSocket.start());
  }

  /** Belongs into a host's TAVOAGENT_VENDOR_HOSTS. */
  get vendorHosts(): string {
    return this.server.vendorHosts;
  }

  async stop(): Promise<void> {
    await Promise.all([this.server.stop(), this.feishu.socket.stop()]);
  }
}
