import { conversationDeleted } from "../conversations/chat/conversationActions.ts";
import { conversationIndexComplete } from "../conversations/index/conversationIndex.ts";
import { delay } from "../shell/boot/backendHealth.ts";
import type { Stop } from "../shell/features/Feature.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { onFlush } from "../shell/pageLifecycle.ts";
import { imChannelRouter } from "./inbound/IMChannelRouter.ts";
import { startInboundDispatcher } from "./inbound/inboundDispatcher.ts";
import { isPostedTo, webhookAddressOf } from "./inbound/webhookReceiver.ts";
import { hydrateChannelSecrets, useIMChannelStore } from "./store/channelStore.ts";
import { reconcileIMSessions, synchronizeChannelWorkspaces } from "./store/storeUpkeep.ts";

const log = createLogger("IMChannel");

const FAREWELL_MS = 2000;

/** Everything that channels need at run time. Secrets come first: the connections can't do without them. */
export async function startChannels(): Promise<Stop> {
  await hydrateChannelSecrets();
  await synchronizeChannelWorkspaces().catch((error) =>
    log.warn("IM channel workspace synchronization failed:", error),
  );
  // Before that a chat's conversation may only seem to be gone.
  await conversationIndexComplete();
  reconcileIMSessions();
  imChannelRouter.start();
  const stops = [
    () => void imChannelRouter.stop(),
    conversationDeleted.on(forgetConversation),
    // The page's runs end as it goes, and no other may begin. Who waits for one is told, if that is soon done.
    onFlush(() => Promise.race([imChannelRouter.stop(), delay(FAREWELL_MS)])),
    startInboundDispatcher(),
  ];
  await openReceiver().catch((error) => log.error("Messages of some platforms can't be received:", error));
  return () => {
    for (const stop of stops.reverse()) stop();
  };
}

async function openReceiver(): Promise<void> {
  const channel = useIMChannelStore.getState().getActiveChannels().find(isPostedTo);
  if (channel) await webhookAddressOf(channel.platform);
}

function forgetConversation(conversationId: string): void {
  const { sessions, removeSession } = useIMChannelStore.getState();
  for (const session of Object.values(sessions)) {
    if (session.conversationId === conversationId) removeSession(session.key);
  }
}
