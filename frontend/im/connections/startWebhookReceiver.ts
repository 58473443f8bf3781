import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { isPostedTo, openReceiver } from "../inbound/webhookReceiver.ts";
import { useIMChannelStore } from "../store/channelStore.ts";

const log = createLogger("IMChannel");

/**
 * Has the host open its webhook receiver as soon as a channel needs it, even if that channel is switched on hours after
 * the start.
 */
export function startWebhookReceiver(open: () => Promise<unknown> = openReceiver): Stop {
  let isNeeded = false;
  const follow = () => {
    const wasNeeded = isNeeded;
    isNeeded = useIMChannelStore.getState().getActiveChannels().some(isPostedTo);
    if (!isNeeded || wasNeeded) return;
    void open().catch((error) => log.error("Messages of some platforms can't be received:", error));
  };
  follow();
  return useIMChannelStore.subscribe(follow);
}
