import { takeInboundMessages } from "../../../shared/api/im.ts";
import { IM_INBOUND_EVENT, type InboundPayload } from "../../../shared/im.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { realtimeClient } from "../../shell/api/RealtimeClient.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { imChannelRouter } from "./IMChannelRouter.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";
import { parseInboundMessage } from "./parseInboundMessage.ts";

const log = createLogger("InboundRouter");

/** Passes on the chat messages that the host receives. While the page's event stream is down, the host keeps them. */
export function startInboundDispatcher(): Stop {
  const take = () =>
    void callRoute(takeInboundMessages, {}).catch((error) =>
      log.error("The host's messages could not be taken", error),
    );
  const stops = [
    realtimeClient.on<InboundPayload>(IM_INBOUND_EVENT, ({ platform, payload }) =>
      dispatchDirect(platform, payload),
    ),
    // "ready" comes with each new connection to the host, which may have kept messages until then.
    realtimeClient.on("ready", take),
  ];
  if (realtimeClient.isConnected()) take();
  return () => {
    for (const stop of stops) stop();
  };
}

/**
 * `known` replaces what was parsed from the payload: a channel's own connection knows the channel, and has put the
 * paths of downloaded files into the text.
 */
export function dispatchDirect(
  platform: string,
  payload: unknown,
  known: Pick<Partial<NormalizedIMMessage>, "channelId" | "text"> = {},
): void {
  try {
    const message = parseInboundMessage(platform, payload);
    if (message) imChannelRouter.dispatchMessage({ ...message, ...known });
  } catch (error) {
    log.error(`A message of ${platform} could not be read`, error);
  }
}
