import { unlessAborted } from "../../../shared/unlessAborted.ts";
import { delay } from "../../shell/boot/backendHealth.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import type { WeChatCredentials } from "../wechat/iLinkApi.ts";
import { getWeChatQRCode, pollWeChatQRStatus, resolveWeChatRedirectBaseUrl } from "../wechat/qrLogin.ts";
import { FeishuQrOnboardingStrategy, type FeishuRegistration } from "./FeishuQrOnboardingStrategy.ts";

/** How far a login by QR code is. */
export type QRLoginState =
  | { phase: "idle" | "loading" | "completed" | "denied" | "expired" }
  | { phase: "error"; text: string }
  | { phase: "waiting" | "scanned" | "redirecting"; code: string; expiresAt: number }
  | { phase: "verification"; wasRefused: boolean; submit: (verifyCode: string) => void };

/**
 * Performs one login and calls `show` with each state that it reaches. Throws when `signal` aborts, or an error with a
 * text for the user.
 */
export type QRLogin<Credentials> = (
  show: (state: QRLoginState) => void,
  signal: AbortSignal,
) => Promise<Credentials | undefined>;

const feishu = new FeishuQrOnboardingStrategy();

export const registerFeishuApp: QRLogin<FeishuRegistration> = async (show, signal) => {
  let session = await feishu.start();
  show({ phase: "waiting", code: session.qrUrl, expiresAt: session.expiresAt });
  while (true) {
    const result = await unlessAborted(signal, feishu.poll(session));
    if (result.status === "completed") {
      if (result.credentials.platform === "feishu") return result.credentials;
      throw new Error(getTexts(imChannelSettingsTexts).feishuLarkUnsupported);
    }
    if (result.status !== "pending") {
      show({ phase: result.status });
      return undefined;
    }
    session = result.session;
    const remaining = session.expiresAt - Date.now();
    await unlessAborted(signal, delay(Math.min(session.intervalMs, Math.max(remaining, 0))));
  }
};

const WECHAT_LIFETIME_MS = 5 * 60_000;
const WECHAT_INTERVAL_MS = 1500;

export const logInToWeChat: QRLogin<WeChatCredentials> = async (show, signal) => {
  const texts = getTexts(imChannelSettingsTexts);
  const { qrcode, qrcode_img_content: code } = await getWeChatQRCode();
  const expiresAt = Date.now() + WECHAT_LIFETIME_MS;
  let baseurl: string | undefined;
  let verifyCode: string | undefined;
  show({ phase: "waiting", code, expiresAt });
  while (Date.now() < expiresAt) {
    // If one poll fails, the loop simply polls again.
    const result = await unlessAborted(
      signal,
      pollWeChatQRStatus(qrcode, { baseurl, verifyCode }).catch(() => undefined),
    );
    switch (result?.status) {
      case "confirmed":
      case "binded_redirect":
        return result.credentials;
      case "scaned":
        verifyCode = undefined;
        show({ phase: "scanned", code, expiresAt });
        break;
      case "scaned_but_redirect":
        baseurl = resolveWeChatRedirectBaseUrl(result.redirectHost);
        if (!baseurl) throw new Error(texts.wechatRedirectRejected);
        show({ phase: "redirecting", code, expiresAt });
        break;
      case "need_verifycode": {
        const typed = Promise.withResolvers<string>();
        show({ phase: "verification", wasRefused: verifyCode !== undefined, submit: typed.resolve });
        const tooLate = delay(expiresAt - Date.now()).then(() => undefined);
        verifyCode = await unlessAborted(signal, Promise.race([typed.promise, tooLate]));
        // Polls again without the usual pause, because the user is waiting to see whether the code that he has typed is
        // right.
        continue;
      }
      case "wait":
        show({ phase: "waiting", code, expiresAt });
        break;
      case "verify_code_blocked":
        throw new Error(texts.wechatVerifyBlocked);
      case "expired":
        show({ phase: "expired" });
        return undefined;
    }
    await unlessAborted(signal, delay(WECHAT_INTERVAL_MS));
  }
  show({ phase: "expired" });
  return undefined;
};

/**
 * Runs a login until it succeeds or fails. Once `signal` has aborted, nothing more is shown and credentials are
 * ignored.
 */
export async function runQRLogin<Credentials>(
  login: QRLogin<Credentials>,
  show: (state: QRLoginState) => void,
  signal: AbortSignal,
  onCompleted: (credentials: Credentials) => unknown,
): Promise<void> {
  const showWhileCurrent = (state: QRLoginState) => {
    if (!signal.aborted) show(state);
  };
  showWhileCurrent({ phase: "loading" });
  try {
    const credentials = await login(showWhileCurrent, signal);
    if (signal.aborted || !credentials) return;
    await onCompleted(credentials);
    showWhileCurrent({ phase: "completed" });
  } catch (error) {
    showWhileCurrent({ phase: "error", text: failureText(error) });
  }
}
