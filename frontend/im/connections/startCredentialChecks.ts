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

/** Each keystroke in the credentials changes the store. The check waits until the user has paused for this long. */
const SETTLE_MS = 1000;

/**
 * Asks platforms that post their messages to this computer whether they accept a channel's credentials. Otherwise wrong
 * credentials would show only when the first answer can't be sent.
 */
export function startCredentialChecks(): Stop {
  /** For each channel id, the credentials that were last checked. */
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
  // A `ProxyFetchError` means that the platform gave no usable answer, which says nothing about the credentials.
  if (isStale || failure instanceof ProxyFetchError) return;
  const { setChannelStatus } = useIMChannelStore.getState();
  const { credentialsRefused } = getTexts(imChannelTexts);
  if (!failure) setChannelStatus(id, "connected");
  else setChannelStatus(id, "error", format(credentialsRefused, { reason: failureText(failure) }));
}
