import {
  type NetworkPlatform,
  openWebhookReceiver,
  type WebhookReceiverAddress,
} from "../../../shared/api/im.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { needsActiveConnection } from "../plugins/pluginRegistry.ts";

/**
 * Whether a channel's platform posts its messages to an address that the user enters there. WeChat and Feishu have a
 * connection instead; some plugins have one too, or tell the platform the address themselves.
 */
export function isPostedTo({ platform }: { platform: string }): boolean {
  return platform !== "wechat" && !needsActiveConnection(platform);
}

export function openReceiver(): Promise<WebhookReceiverAddress> {
  return callRoute(openWebhookReceiver, {});
}

/**
 * Returns the address to which the platform posts messages, and opens the receiver if necessary. The address contains
 * the token that allows posting, so it must stay secret.
 */
export async function webhookAddressOf(platform: string): Promise<string> {
  const { port, token } = await openReceiver();
  return `http://127.0.0.1:${port}/im/${encodeURIComponent(platform)}/webhook?token=${token}`;
}

/** Lets exactly these platforms post messages from other computers on the local network. */
export async function receiveFromNetwork(networkPlatforms: NetworkPlatform[]): Promise<void> {
  await callRoute(openWebhookReceiver, { networkPlatforms });
}
