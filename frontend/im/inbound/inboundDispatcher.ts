import { IM_INBOUND_EVENT, type InboundPayload } from "../../../shared/im.ts";
import { realtimeClient } from "../../shell/api/RealtimeClient.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { imChannelRouter } from "./IMChannelRouter.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";
import { parseInboundMessage } from "./parseInboundMessage.ts";

const log = createLogger("InboundRouter");

/** Hands on what the host receives. */
export function startInboundDispatcher(): Stop {
  return realtimeClient.on<InboundPayload>(IM_INBOUND_EVENT, ({ platform, payload }) =>
    dispatchDirect(platform, payload),
  );
}

/** `known` is what a channel's own connection knows better than the payload: its channel, and the text with files. */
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
