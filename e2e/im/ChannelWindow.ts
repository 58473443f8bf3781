import type { Locator, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect } from "vitest";
import { openWebhookReceiver } from "../../shared/api/im.ts";
import { answeredBy, connectModel } from "../support/connectModel.ts";
import { type ModelRequest, ModelServer } from "../support/modelServer/ModelServer.ts";
import type { SentMessage } from "../support/platforms/SentMessage.ts";
import { TestPlatforms } from "../support/platforms/TestPlatforms.ts";
import { TestHost } from "../support/TestHost.ts";

/** What the users have said in the request's conversation, without what the program adds. */
export function wordsOf({ body }: ModelRequest): string[] {
  const messages = body.messages as { role: string; content: string | { text?: string }[] }[];
  return messages
    .filter(({ role }) => role === "user")
    .flatMap(({ content }) => (typeof content === "string" ? content : content.map(({ text }) => text ?? "")))
    .map((text) => text.split("\n\n## ")[0] ?? "");
}

export function textsOf(sent: SentMessage[], to?: string): string[] {
  return sent.filter((message) => to === undefined || message.to === to).map(({ text }) => text);
}

/** The program's window with a model and the chat platforms, for all tests of one suite. */
export class ChannelWindow {
  platforms!: TestPlatforms;
  model!: ModelServer;
  host!: TestHost;
  page!: Page;
  /** For the next start. */
  env: Record<string, string> = {};

  constructor() {
    beforeAll(async () => {
      [this.platforms, this.model] = await Promise.all([TestPlatforms.start(), ModelServer.start()]);
      await this.open();
      await connectModel(this.page);
    });
    afterEach(() => expect(this.model.refusals).toEqual([]));
    afterAll(async () => {
      await this.host?.dispose();
      await Promise.all([this.platforms?.stop(), this.model?.stop()]);
    });
  }

  /** Also starts the program again on what the last one has left. */
  async open(): Promise<void> {
    const vendorHosts = `${answeredBy(this.model).TAVOAGENT_VENDOR_HOSTS} ${this.platforms.vendorHosts}`;
    this.host = await TestHost.start({
      window: "headless",
      home: this.host?.home,
      env: { TAVOAGENT_VENDOR_HOSTS: vendorHosts, ...this.env },
    });
    this.page = await this.host.page();
    await this.#splashHasLeft();
  }

  /**
   * Starts the page anew with a channel for each platform, and no chats. They come in the form of an older version, which
   * kept secrets beside them. `changes` are for single channels, whose ids are their platforms, and for further ones.
   */
  async useChannels(changes: Record<string, object> = {}): Promise<void> {
    const { feishu, dingtalk, wecom, slack, wechat } = this.platforms;
    const credentials: Record<string, object> = {
      feishu: { appId: feishu.appId, appSecret: feishu.appSecret },
      dingtalk: { appId: dingtalk.appKey, appSecret: dingtalk.appSecret },
      wecom: { appId: wecom.corpId, appSecret: wecom.corpSecret, agentId: wecom.agentId },
      slack: { appId: "A0SLACK", appSecret: slack.botToken },
      wechat: wechat.bot("bot@im.bot"),
    };
    const channels = Object.keys({ ...credentials, ...changes }).map((id) => [
      id,
      { id, platform: id, name: id, enabled: true, createdAt: 0, ...credentials[id], ...changes[id] },
    ]);
    const document = JSON.stringify({ state: { channels: Object.fromEntries(channels) }, version: 3 });
    const loaded = this.page.waitForEvent("load");
    await this.page.evaluate((text) => {
      localStorage.setItem("tavo-im-channel", text);
      // The page that is going away may still save its own state.
      Storage.prototype.setItem = () => {};
      location.reload();
    }, document);
    await loaded;
    await this.#splashHasLeft();
  }

  /** The model says back what it was told, once `until` has settled. */
  echo(until?: Promise<unknown>): void {
    this.model.otherwise = (request) => [...(until ? [until] : []), `答${wordsOf(request).at(-1)}`];
  }

  /** Posts what somebody has written, as a platform does. */
  async post(platform: string, payload: object): Promise<Response> {
    const answer = await this.host.call(openWebhookReceiver, {});
    if (!answer.success) throw new Error(answer.error.message);
    const { port, token } = answer.data;
    return fetch(`http://127.0.0.1:${port}/im/${platform}/webhook?token=${token}`, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify(payload),
    });
  }

  get composer(): Locator {
    return this.page.getByRole("textbox", { name: /./ }).and(this.page.locator("[contenteditable]"));
  }

  /** The channels as the page keeps them, by their ids. */
  async storedChannels() {
    const text = await this.page.evaluate(() => localStorage.getItem("tavo-im-channel"));
    return JSON.parse(text ?? "{}").state.channels;
  }

  pageStorage(): Promise<string> {
    return this.page.evaluate(() => JSON.stringify({ ...localStorage, ...sessionStorage }));
  }

  #splashHasLeft(): Promise<void> {
    return this.page.locator("#tavo-boot:not(.is-leaving)").waitFor({ state: "detached" });
  }
}
