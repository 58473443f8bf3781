import { isRecord } from "../../../shared/isRecord.ts";
import { toBase64 } from "../../shell/base64.ts";

/** The platform's error codes for a bot's expired login, and for a user's expired context token. */
export const SESSION_EXPIRED = -14;
export const CONTEXT_TOKEN_STALE = -2;

/** A bot's login. The channel keeps it as JSON text in its `appSecret`. */
export interface WeChatCredentials {
  botToken: string;
  /** The host that serves this bot, with or without "https://" before it. */
  baseurl: string;
  ilinkBotId: string;
}

export const BASE_INFO = { channel_version: "2.4.3", bot_agent: "TavoAgent" };
/** The `channel_version` "2.4.3" as one number: 2 * 65536 + 4 * 256 + 3. */
const CLIENT_VERSION = "132099";
const UIN_LIMIT = 2 ** 32 - 1;

/** Throws if the text is not the complete login of a bot. */
export function parseWeChatCredentials(text: string): WeChatCredentials {
  const credentials: unknown = JSON.parse(text);
  if (!isRecord(credentials) || !credentials.botToken || !credentials.baseurl) {
    throw new Error("The bot's login is incomplete");
  }
  return credentials as unknown as WeChatCredentials;
}

/** Always gives an "https" address, even if `base` begins with "http://". */
export function iLinkUrl(base: string, path: string): string {
  return `https://${base.replace(/^https?:\/\//, "").replace(/\/+$/, "")}${path}`;
}

export function makeILinkHeaders(botToken?: string): Record<string, string> {
  const uin = String(Math.floor(Math.random() * UIN_LIMIT));
  return {
    "Content-Type": "application/json",
    AuthorizationType: "ilink_bot_token",
    "X-WECHAT-UIN": toBase64(new TextEncoder().encode(uin)),
    "iLink-App-Id": "bot",
    "iLink-App-ClientVersion": CLIENT_VERSION,
    ...(botToken && { Authorization: `Bearer ${botToken}` }),
  };
}
