import {
  type NetworkPlatform,
  openWebhookReceiver,
  type WebhookReceiverAddress,
} from "../../../shared/api/im.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { needsActiveConnection } from "../plugins/pluginRegistry.ts";

/** Whether a channel's messages are posted to this computer; the others have a connection of their own. */
export function isPostedTo({ platform }: { platform: string }): boolean {
  return platform !== "wechat" && !needsActiveConnection(platform);
}

export function openReceiver(): Promise<WebhookReceiverAddress> {
  return callRoute(openWebhookReceiver, {});
}

/** Opens the receiver if need be. The address carries a secret. */
export async function webhookAddressOf(platform: string): Promise<string> {
  const { port, token } = await openReceiver();
  return `http://127.0.0.1:${port}/im/${encodeURIComponent(platform)}/webhook?token=${token}`;
}

/** Lets these platforms, and no others, post from elsewhere on the local network. */
export async function receiveFromNetwork(networkPlatforms: NetworkPlatform[]): Promise<void> {
  await callRoute(openWebhookReceiver, { networkPlatforms });
}
