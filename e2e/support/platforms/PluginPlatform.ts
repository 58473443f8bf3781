import { PlatformAnswer, type PlatformServer } from "./PlatformServer.ts";
import type { SentMessage, WrittenMessage } from "./SentMessage.ts";

const HOST = "api.crane-chat.example";

/** A platform that the program knows only from a plugin. It posts to the address that it was told last. */
export class PluginPlatform {
  readonly appId = "crane-app";
  readonly appSecret = "crane-secret-77f0";
  readonly config = { botId: "42", clientId: "crane-client", clientSecret: "crane-client-secret-3e" };
  readonly sent: SentMessage[] = [];
  address: string | undefined;
  #count = 0;

  readonly manifest = {
    platform: "crane",
    displayName: "Crane Chat",
    capabilities: { markdown: true, card: false, messageUpdate: false, connectionType: "heartbeat" },
    auth: { type: "oauth2_client_credentials", tokenUrl: `https://${HOST}/token`, tokenPath: "data.token" },
    send: {
      url: `https://${HOST}/messages`,
      bodyTemplate: { bot: "{{botId}}", to: "{{chatId}}", body: { text: "{{content}}" } },
    },
    inbound: { text: "message.text", senderId: "from.id", chatId: "group", isDirectAbsent: "group" },
    heartbeat: {
      url: `https://${HOST}/bots`,
      authType: "basic",
      bodyTemplate: { bot: "{{botId}}", notification_url: "http://{{localIp}}:{{port}}/crane" },
    },
  };

  constructor(server: PlatformServer) {
    server.route(HOST, "POST /token", ({ json }) =>
      json.app_id === this.appId && json.app_secret === this.appSecret
        ? { data: { token: "crane-token" } }
        : new PlatformAnswer(401),
    );
    server.route(HOST, "POST /bots", ({ json, headers }) => {
      const login = Buffer.from(`${this.config.clientId}:${this.config.clientSecret}`).toString("base64");
      if (headers.authorization !== `Basic ${login}` || json.bot !== "42") return { code: 403 };
      this.address = json.notification_url;
      return { code: 0 };
    });
    server.route(HOST, "POST /messages", ({ json, headers }) => {
      if (headers.authorization !== "Bearer crane-token") return { code: 401, msg: "bad token" };
      this.sent.push({ to: json.to, text: json.body.text });
      return { code: 0 };
    });
  }

  post({ from, text, group }: WrittenMessage): Promise<Response> {
    const payload = { message_id: `m${++this.#count}`, from: { id: from }, message: { text }, group };
    return fetch(this.address ?? "", { method: "POST", body: JSON.stringify(payload) });
  }
}
