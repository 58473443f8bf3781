import { PlatformAnswer, type PlatformServer } from "./PlatformServer.ts";

const HOST = "accounts.feishu.cn";
const DEVICE_CODE = "device-4f1c";

/** Makes an app for whoever scans its code. The test has the phone. */
export class FeishuRegistration {
  readonly qrUrl = "https://open.feishu.cn/page/launcher?user_code=KTHJ-9XQ2&from=tavoagent";
  /** What the user has done with the code. */
  answer: "nothing" | "confirmed" | "denied" | "expired" | "confirmed on Lark" = "nothing";
  readonly ownerOpenId = "ou_owner";

  constructor(server: PlatformServer, app: { appId: string; appSecret: string }) {
    const errors = { nothing: "authorization_pending", denied: "access_denied", expired: "expired_token" };
    const credentials = { client_id: app.appId, client_secret: app.appSecret };
    const register = (isLark: boolean) => (request: { text: string; headers: object }) => {
      const { action, device_code, ...rest } = Object.fromEntries(new URLSearchParams(request.text));
      if (action === "init") return { supported_auth_methods: ["client_secret"] };
      if (action === "begin" && rest.archetype === "PersonalAgent") {
        const times = { interval: 0.2, expires_in: 600 };
        return { device_code: DEVICE_CODE, verification_uri_complete: this.qrUrl, ...times };
      }
      if (action !== "poll" || device_code !== DEVICE_CODE) {
        return new PlatformAnswer(400, { error: "invalid_request" });
      }
      if (this.answer === "confirmed on Lark") {
        return { user_info: { tenant_brand: "lark" }, ...(isLark && credentials) };
      }
      if (this.answer === "confirmed") {
        return { ...credentials, user_info: { open_id: this.ownerOpenId, tenant_brand: "feishu" } };
      }
      return new PlatformAnswer(400, { error: errors[this.answer] });
    };
    server.route(HOST, "POST /oauth/v1/app/registration", register(false));
    server.route("accounts.larksuite.com", "POST /oauth/v1/app/registration", register(true));
  }
}
