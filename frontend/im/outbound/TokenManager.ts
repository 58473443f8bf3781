import { getIMPlugin } from "../plugins/pluginRegistry.ts";
import type { IMChannel } from "../store/IMChannel.ts";
import { codedRefusal, recordIn } from "./BaseAdapter.ts";
import { askPlatform } from "./platformFetch.ts";
import { platformHosts } from "./platformHosts.ts";

interface AccessToken {
  token: string;
  expiresAt: number;
}

type FetchToken = (appId: string, appSecret: string) => Promise<AccessToken>;

/** A token that expires within this time is no longer used: it could expire before the platform reads it. */
const REFRESH_BUFFER_MS = 5 * 60_000;
const DEFAULT_LIFETIME_SECONDS = 7200;
const YEAR_MS = 365 * 24 * 60 * 60_000;

const fetchers: Record<string, FetchToken> = {
  async feishu(appId, appSecret) {
    const response = await post(`${platformHosts.feishu}/open-apis/auth/v3/tenant_access_token/internal`, {
      app_id: appId,
      app_secret: appSecret,
    });
    if (!response.ok) throw new Error(`[Feishu] Token fetch failed: HTTP ${response.status}`);
    const { code, msg, tenant_access_token: token, expire } = recordIn(await response.text());
    if (code !== 0 || !token) throw new Error(`[Feishu] Token error: ${msg || "unknown"}`);
    return { token: String(token), expiresAt: expiryAfter(expire) };
  },

  async wecom(appId, appSecret) {
    const query = new URLSearchParams({ corpid: appId, corpsecret: appSecret });
    const response = await askPlatform(`${platformHosts.wecom}/cgi-bin/gettoken?${query}`);
    if (!response.ok) throw new Error(`[WeCom] Token fetch failed: HTTP ${response.status}`);
    const { errcode, errmsg, access_token: token, expires_in } = recordIn(await response.text());
    if (codedRefusal(errcode, errmsg) !== undefined || !token) {
      throw new Error(`[WeCom] Token error: ${errmsg || "unknown"}`);
    }
    return { token: String(token), expiresAt: expiryAfter(expires_in) };
  },

  async dingtalk(appId, appSecret) {
    const response = await post(`${platformHosts.dingtalk}/v1.0/oauth2/accessToken`, {
      appKey: appId,
      appSecret,
    });
    const text = await response.text();
    if (!response.ok) throw new Error(`[DingTalk] Token fetch failed: HTTP ${response.status}: ${text}`);
    const { accessToken, expireIn, message, code } = recordIn(text);
    if (!accessToken) throw new Error(`[DingTalk] Token error: ${message || code || "missing accessToken"}`);
    return {
      token: String(accessToken),
      expiresAt: expiryAfter(Number(expireIn) > 0 ? expireIn : undefined),
    };
  },

  // For Slack and WeChat, the secret that the channel stores is itself the access token.
  slack: async (_, appSecret) => ({ token: appSecret, expiresAt: Date.now() + YEAR_MS }),
  wechat: async (_, appSecret) => ({ token: appSecret, expiresAt: Date.now() + YEAR_MS }),
};

/** Gets the access tokens of the channels from their platforms, and keeps them in memory only. */
export class TokenManager {
  readonly #entries = new Map<string, AccessToken & { appSecret: string }>();

  async getToken(platform: string, appId: string, appSecret: string): Promise<string> {
    const key = `${platform}:${appId}`;
    const entry = this.#entries.get(key);
    // If the user binds a bot again, it keeps its id but gets another secret. A token for the old secret is then
    // useless.
    const isCurrent = entry?.appSecret === appSecret && entry.expiresAt > Date.now() + REFRESH_BUFFER_MS;
    if (isCurrent) return entry.token;
    const fetchToken = Object.hasOwn(fetchers, platform)
      ? fetchers[platform]
      : getIMPlugin(platform)?.fetchToken;
    if (!fetchToken) throw new Error(`Unsupported platform for token auth: ${platform}`);
    const fetched = await fetchToken(appId, appSecret);
    this.#entries.set(key, { ...fetched, appSecret });
    return fetched.token;
  }

  invalidate(platform: string, appId: string): void {
    this.#entries.delete(`${platform}:${appId}`);
  }
}

export const tokenManager = new TokenManager();

type Credentials = Pick<IMChannel, "platform" | "appId" | "appSecret">;

/** Calls `work` with an access token of the channel, and once more with a new one if the platform refuses the first. */
export async function withToken<Result>(
  { platform, appId, appSecret }: Credentials,
  work: (token: string) => Result | Promise<Result>,
): Promise<Result> {
  const getToken = () => tokenManager.getToken(platform, appId, appSecret);
  const token = await getToken();
  try {
    return await work(token);
  } catch (error) {
    const { message } = error as Error;
    if (!["401", "token", "auth"].some((word) => message.includes(word))) throw error;
    tokenManager.invalidate(platform, appId);
    const renewed = await getToken();
    // The same token again: either it was not the cause of the failure, or it is the user's own secret, which can't be
    // renewed.
    if (renewed === token) throw error;
    return work(renewed);
  }
}

function expiryAfter(seconds: unknown): number {
  return Date.now() + Number(seconds ?? DEFAULT_LIFETIME_SECONDS) * 1000;
}

function post(url: string, body: object): Promise<Response> {
  const headers = { "Content-Type": "application/json" };
  return askPlatform(url, { method: "POST", headers, body: JSON.stringify(body) }, true);
}
