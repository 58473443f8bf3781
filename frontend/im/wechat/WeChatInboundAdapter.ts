import { isRecord } from "../../../shared/isRecord.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import { pageStorage } from "../../conversations/storage/pageStorage.ts";
import { proxyFetchAs, withProxyTimeout } from "../../shell/api/proxyFetch.ts";
import { delay } from "../../shell/boot/backendHealth.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import type { IMChannel } from "../store/IMChannel.ts";
import { contextTokens } from "./contextTokens.ts";
import {
  BASE_INFO,
  iLinkUrl,
  makeILinkHeaders,
  parseWeChatCredentials,
  SESSION_EXPIRED,
  type WeChatCredentials,
} from "./iLinkApi.ts";
import { type ILinkItem, textOfItems } from "./messageText.ts";
import { WeChatPollingPolicy } from "./WeChatPollingPolicy.ts";

const log = createLogger("WeChat");

interface ILinkMessage {
  message_id: number | string;
  from_user_id: string;
  message_type: number;
  group_id?: string;
  context_token?: string;
  item_list?: ILinkItem[];
}

interface Updates {
  ret?: number;
  errcode?: number;
  errmsg?: string;
  msgs?: ILinkMessage[];
  get_updates_buf?: string;
  longpolling_timeout_ms?: number;
}

interface WeChatListener {
  /** `text` is what the agent reads. For pictures and files it has the paths at which they were saved. */
  onMessage(message: object, text: string): void;
  /** Called whenever the platform becomes unreachable, or can be reached again. It counts as reachable at first. */
  onReached(isReached: boolean): void;
  /** Called when the bot's login has expired. No more messages will come. */
  onExpired(): void;
}

const FROM_USER = 1;

/** Fetches the messages of one bot by long polling: the platform holds each request open until somebody has written. */
export class WeChatInboundAdapter {
  readonly #listener: WeChatListener;
  readonly #stop = new AbortController();
  readonly #policy = new WeChatPollingPolicy();
  readonly #seen = new Set<number | string>();
  /** For each user, the delivery of his last message to the listener. */
  readonly #deliveries = new Map<string, Promise<void>>();
  readonly #fetch: typeof fetch;
  #isReached = true;

  /**
   * Polls stay open nearly all the time. With a `hostName` of its own, a bot does not use up the six connections that
   * the browser allows for one host.
   */
  constructor(hostName: string, listener: WeChatListener) {
    this.#fetch = proxyFetchAs(hostName);
    this.#listener = listener;
  }

  /** Resolves when polling has begun. Fails if `appSecret` is not the complete login of a bot. */
  async connect({ appId, appSecret }: Pick<IMChannel, "appId" | "appSecret">): Promise<void> {
    const credentials = parseWeChatCredentials(appSecret);
    await contextTokens.load();
    if (!this.#stop.signal.aborted) void this.#poll(credentials, `wechat:cursor:${appId}`);
  }

  /** Ends the polling. Messages that an open poll would have returned stay on the platform, for the next connection. */
  disconnect(): void {
    this.#stop.abort();
  }

  async #poll(credentials: WeChatCredentials, cursorKey: string): Promise<void> {
    const { signal } = this.#stop;
    let cursor = pageStorage.getItem(cursorKey) ?? "";
    log.info(
      `polling loop starting (baseurl=${credentials.baseurl}, cursor=${cursor ? "restored" : "empty"})`,
    );
    while (!signal.aborted) {
      try {
        const updates = await this.#getUpdates(credentials, cursor);
        if (signal.aborted) return;
        if (updates.ret === SESSION_EXPIRED || updates.errcode === SESSION_EXPIRED) {
          this.#stop.abort();
          this.#listener.onExpired();
          return;
        }
        const { ret = 0, errcode = 0, errmsg, msgs = [], get_updates_buf } = updates;
        if (ret || errcode) throw new Error(`getupdates ret=${ret} errcode=${errcode} errmsg=${errmsg}`);
        for (const message of msgs) if (isRecord(message)) this.#take(message);
        if (get_updates_buf) {
          cursor = get_updates_buf;
          pageStorage.setItem(cursorKey, cursor);
        }
        this.#policy.succeeded();
        this.#reportReached(true);
      } catch (error) {
        if (signal.aborted) return;
        await this.#waitAfter(error);
      }
    }
  }

  async #getUpdates({ baseurl, botToken }: WeChatCredentials, cursor: string): Promise<Updates> {
    const fetchInTime = withProxyTimeout(this.#fetch, this.#policy.requestTimeoutMs);
    const response = await fetchInTime(iLinkUrl(baseurl, "/ilink/bot/getupdates"), {
      method: "POST",
      headers: makeILinkHeaders(botToken),
      body: JSON.stringify({ get_updates_buf: cursor, base_info: BASE_INFO }),
      signal: this.#stop.signal,
    });
    if (!response.ok) throw new Error(`getupdates HTTP ${response.status}`);
    const updates: Updates = await response.json();
    this.#policy.accept(updates.longpolling_timeout_ms);
    return updates;
  }

  async #waitAfter(error: unknown): Promise<void> {
    const wait = this.#policy.failed(error);
    const { failures } = this.#policy;
    // A single failed poll does not yet mean that the platform is unreachable: a poll also fails when the page closes.
    this.#reportReached(failures < 2);
    if (failures > 0) {
      const level = failures % 10 === 1 ? "warn" : "debug";
      log[level](`getupdates unavailable (attempt ${failures}, retry in ${wait / 1000}s):`, error);
    }
    await unlessAborted(this.#stop.signal, delay(wait)).catch(() => {});
  }

  #reportReached(isReached: boolean): void {
    if (isReached === this.#isReached) return;
    this.#isReached = isReached;
    this.#listener.onReached(isReached);
  }

  #take(message: ILinkMessage): void {
    const { message_id: id, from_user_id: user, message_type: type, group_id, context_token } = message;
    const items = Array.isArray(message.item_list) ? message.item_list : [];
    log.info(`msg id=${id} from=${user} type=${type} group=${group_id ?? ""} items=${items.length}`);
    if (type !== FROM_USER || group_id || this.#seen.has(id)) return;
    this.#seen.add(id);
    if (context_token) contextTokens.set(user, context_token);
    // A message waits for the user's earlier ones. Pictures take time to download, and a question must not arrive
    // before the picture that it is about.
    const earlier = this.#deliveries.get(user);
    const delivery = Promise.all([textOfItems(items), earlier])
      .then(([text]) => {
        if (text) this.#listener.onMessage(message, text);
      })
      .catch((error) => log.error("A message could not be read", error));
    this.#deliveries.set(user, delivery);
  }
}
