import { isRecord } from "../../../shared/isRecord.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { getDesktopFetch } from "../../shell/api/proxyFetch.ts";
import { platformHosts } from "../outbound/platformHosts.ts";

const REGISTRATION_PATH = "/oauth/v1/app/registration";
const DEFAULT_INTERVAL_SECONDS = 5;
const DEFAULT_LIFETIME_SECONDS = 600;
const SLOW_DOWN_MS = 5000;

export interface FeishuRegistrationSession {
  deviceCode: string;
  /** The address that the QR code contains. */
  qrUrl: string;
  intervalMs: number;
  expiresAt: number;
  baseUrl: string;
}

/** The credentials of the app that Feishu has created for the user. */
export interface FeishuRegistration {
  appId: string;
  appSecret: string;
  platform: "feishu" | "lark";
  ownerOpenId?: string;
}

export type FeishuRegistrationStatus =
  | { status: "pending"; session: FeishuRegistrationSession }
  | { status: "completed"; credentials: FeishuRegistration }
  | { status: "denied" | "expired" };

/** Has Feishu create a bot for whoever scans the QR code. This uses Feishu's device authorisation. */
export class FeishuQrOnboardingStrategy {
  async start(): Promise<FeishuRegistrationSession> {
    const baseUrl = platformHosts.feishuAccounts;
    const { supported_auth_methods: methods } = await call(baseUrl, { action: "init" });
    const isRefused =
      Array.isArray(methods) &&
      methods.length > 0 &&
      !methods.some((method) => String(method).toLowerCase() === "client_secret");
    if (isRefused) throw new Error("当前飞书环境不支持 App Secret 授权");
    const answer = await call(baseUrl, {
      action: "begin",
      archetype: "PersonalAgent",
      auth_method: "client_secret",
      request_user_info: "open_id",
    });
    if (!answer.device_code || !answer.verification_uri_complete) {
      throw new Error("飞书没有返回完整的扫码注册信息");
    }
    const lifetime = positive(answer.expires_in ?? answer.expire_in, DEFAULT_LIFETIME_SECONDS);
    return {
      deviceCode: String(answer.device_code),
      qrUrl: String(answer.verification_uri_complete),
      intervalMs: positive(answer.interval, DEFAULT_INTERVAL_SECONDS) * 1000,
      expiresAt: Date.now() + lifetime * 1000,
      baseUrl,
    };
  }

  async poll(session: FeishuRegistrationSession): Promise<FeishuRegistrationStatus> {
    if (Date.now() >= session.expiresAt) return { status: "expired" };
    const answer = await call(session.baseUrl, { action: "poll", device_code: session.deviceCode }, true);
    const user = recordOf(answer.user_info);
    const isLark = String(user.tenant_brand).toLowerCase() === "lark";
    if (isLark && session.baseUrl !== platformHosts.larkAccounts) {
      return this.poll({ ...session, baseUrl: platformHosts.larkAccounts });
    }
    if (answer.client_id && answer.client_secret) {
      const credentials: FeishuRegistration = {
        appId: String(answer.client_id),
        appSecret: String(answer.client_secret),
        platform: isLark ? "lark" : "feishu",
        ownerOpenId: typeof user.open_id === "string" ? user.open_id : undefined,
      };
      return { status: "completed", credentials };
    }
    switch (answer.error || "authorization_pending") {
      case "authorization_pending":
        return { status: "pending", session };
      case "slow_down":
        return { status: "pending", session: { ...session, intervalMs: session.intervalMs + SLOW_DOWN_MS } };
      case "access_denied":
        return { status: "denied" };
      case "expired_token":
        return { status: "expired" };
      default:
        throw new Error(errorTextOf(answer));
    }
  }
}

/**
 * `mayHaveError` is for polls: until the user has confirmed, the platform answers them with an `error` and an HTTP
 * error status.
 */
async function call(
  baseUrl: string,
  parameters: Record<string, string>,
  mayHaveError = false,
): Promise<Record<string, unknown>> {
  const fetchOutside = await getDesktopFetch();
  const response = await fetchOutside(baseUrl + REGISTRATION_PATH, {
    method: "POST",
    headers: { "Content-Type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams(parameters).toString(),
  });
  const answer: unknown = await response.json().catch(() => undefined);
  if (!isRecord(answer) || (!response.ok && !answer.error)) {
    throw new Error(`飞书扫码注册请求失败（HTTP ${response.status}）`);
  }
  if (answer.error && !mayHaveError) throw new Error(errorTextOf(answer));
  return answer;
}

function errorTextOf({ error, error_description }: Record<string, unknown>): string {
  return [error, error_description].filter(Boolean).join(": ") || "飞书扫码注册失败";
}

function positive(value: unknown, otherwise: number): number {
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? value : otherwise;
}
