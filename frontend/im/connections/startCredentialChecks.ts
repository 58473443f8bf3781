import { ProxyFetchError } from "../../shell/api/proxyFetch.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { isPostedTo } from "../inbound/webhookReceiver.ts";
import { getAdapter } from "../outbound/platforms.ts";
import { withToken } from "../outbound/TokenManager.ts";
import { channelWithId, useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel } from "../store/IMChannel.ts";

/** Credentials are stored at each keystroke. */
const SETTLE_MS = 1000;

/**
 * Asks the platforms that post to this computer whether they take a channel's credentials: nothing else would show that
 * they are wrong before the first answer is lost.
 */
export function startCredentialChecks(): Stop {
  /** The credentials of each channel that were checked last. */
  const asked = new Map<string, string>();
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  const follow = () => {
    const channels = useIMChannelStore.getState().getActiveChannels().filter(isPostedTo);
    for (const id of asked.keys()) if (!channels.some((channel) => channel.id === id)) asked.delete(id);
    for (const channel of channels) {
      const credentials = JSON.stringify([channel.appId, channel.appSecret]);
      if (asked.get(channel.id) === credentials) continue;
      const isBeingTyped = asked.has(channel.id);
      asked.set(channel.id, credentials);
      clearTimeout(timers.get(channel.id));
      timers.set(
        channel.id,
        setTimeout(() => void check(channel), isBeingTyped ? SETTLE_MS : 0),
      );
    }
  };
  follow();
  const unsubscribe = useIMChannelStore.subscribe(follow);
  return () => {
    unsubscribe();
    for (const timer of timers.values()) clearTimeout(timer);
  };
}

async function check(channel: IMChannel): Promise<void> {
  const { id, platform, appId, appSecret } = channel;
  const adapter = getAdapter(platform);
  if (!adapter?.checkAccess || !appId || !appSecret) return;
  const failure: unknown = await withToken(channel, (token) => adapter.checkAccess?.(token)).then(
    () => undefined,
    (error) => error,
  );
  const current = channelWithId(id);
  const isStale = !current?.enabled || current.appId !== appId || current.appSecret !== appSecret;
  // Without a network the check says nothing about the credentials.
  if (isStale || failure instanceof ProxyFetchError) return;
  const { setChannelStatus } = useIMChannelStore.getState();
  const { credentialsRefused } = getTexts(imChannelTexts);
  if (!failure) setChannelStatus(id, "connected");
  else setChannelStatus(id, "error", format(credentialsRefused, { reason: failureText(failure) }));
}
