import { type NetworkPlatform, openWebhookReceiver } from "../../../shared/api/im.ts";
import { callRoute } from "../../shell/api/localApi.ts";

/** Has the host listen to the local network too, for these platforms alone. */
export async function receiveFromNetwork(networkPlatforms: NetworkPlatform[]): Promise<void> {
  await callRoute(openWebhookReceiver, { networkPlatforms });
}

/** Where a platform without a connection of its own posts what people write. It carries a secret. */
export async function webhookAddressOf(platform: string): Promise<string> {
  const { port, token } = await callRoute(openWebhookReceiver, {});
  return `http://127.0.0.1:${port}/im/${encodeURIComponent(platform)}/webhook?token=${token}`;
}
