import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { isPostedTo, openReceiver } from "../inbound/webhookReceiver.ts";
import { useIMChannelStore } from "../store/channelStore.ts";

const log = createLogger("IMChannel");

/** The host listens from the moment that a channel needs it, however late that is switched on. */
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
