import type { FeishuWsStatus } from "../im.ts";
import { type Done, type Nothing, route } from "./route.ts";

/** Says that the page listens to what chat platforms send. Until then the host keeps it. */
export const takeInboundMessages = route<Nothing, Done>("POST", "/im/inbound/take");

/** A platform that posts from elsewhere on the local network. */
export interface NetworkPlatform {
  platform: string;
  /** Its posts count without the token when they come from this host: where it takes no more than a bare address. */
  senderHost?: string;
}

/** Where platforms post what people write: "http://127.0.0.1:{port}/im/{platform}/webhook?token={token}". */
export interface WebhookReceiverAddress {
  port: number;
  token: string;
}

/** Opens the receiver. It hears this computer alone, and the local network while there are platforms for it. */
export const openWebhookReceiver = route<{ networkPlatforms?: NetworkPlatform[] }, WebhookReceiverAddress>(
  "POST",
  "/im/webhook-receiver",
);

export interface FeishuCredentials {
  appId: string;
  appSecret: string;
}

/** Opens the app's long connection, in the place of one that is open. What fails later is told by the status event. */
export const startFeishuConnection = route<FeishuCredentials, FeishuWsStatus>("POST", "/im/feishu/start-ws");

export const stopFeishuConnection = route<Nothing, FeishuWsStatus>("POST", "/im/feishu/stop-ws");
