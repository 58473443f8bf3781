import type { FeishuWsStatus } from "../im.ts";
import { type Done, type Nothing, route } from "./route.ts";

/** Tells the host that the page is ready for messages from chat platforms. Until then the host keeps them. */
export const takeInboundMessages = route<Nothing, Done>("POST", "/im/inbound/take");

/** A chat platform that posts its messages from another computer on the local network. */
export interface NetworkPlatform {
  platform: string;
  /** The host name of the platform's computer. Posts from there need no token, since some platforms can't send one. */
  senderHost?: string;
}

/** Where platforms post what people write: "http://127.0.0.1:{port}/im/{platform}/webhook?token={token}". */
export interface WebhookReceiverAddress {
  port: number;
  token: string;
}

/**
 * Opens the port for messages from chat platforms. It hears only this computer, unless `networkPlatforms` names
 * platforms elsewhere on the local network.
 */
export const openWebhookReceiver = route<{ networkPlatforms?: NetworkPlatform[] }, WebhookReceiverAddress>(
  "POST",
  "/im/webhook-receiver",
);

export interface FeishuCredentials {
  appId: string;
  appSecret: string;
}

/**
 * Opens the Feishu app's long connection and closes the earlier one. `FEISHU_STATUS_EVENT` tells when it fails later.
 */
export const startFeishuConnection = route<FeishuCredentials, FeishuWsStatus>("POST", "/im/feishu/start-ws");

export const stopFeishuConnection = route<Nothing, FeishuWsStatus>("POST", "/im/feishu/stop-ws");
