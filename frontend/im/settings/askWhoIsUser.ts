import { useSettingsStore } from "../../settings/settingsStore.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { personOf } from "../inbound/SessionMapper.ts";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel, IMSession } from "../store/IMChannel.ts";

const MOST_NAMES = 5;

/**
 * Shows a notice, once for each channel, with the names of the people who have written to the bot, and asks which of
 * them is the user. Until he says so, he is answered as a stranger there. The channel's settings go on asking.
 */
export function askWhoIsUser(): void {
  // While the window is hidden, the notice would disappear before anybody sees it.
  if (document.hidden) return;
  const { channels, updateChannel } = useIMChannelStore.getState();
  const asking = Object.values(channels).filter(
    (channel) => !channel.hasAskedForOwner && supposedOwners(channel).length > 0,
  );
  if (asking.length === 0) return;
  for (const { id } of asking) updateChannel(id, { hasAskedForOwner: true });
  const texts = getTexts(imChannelSettingsTexts);
  const names = [...new Set(asking.flatMap(supposedOwners).map(personOf))];
  useToastStore.getState().addToast({
    type: "info",
    title: texts.whoAreYou,
    message: names.slice(0, MOST_NAMES).join(texts.nameSeparator) + (names.length > MOST_NAMES ? " …" : ""),
    actions: [
      {
        label: texts.chooseYourself,
        onClick: () => useSettingsStore.getState().openSystemSettings("im-channels"),
      },
    ],
  });
}

/**
 * The direct chats whose writer may be the user himself, newest first. Empty once he has said who he is, or that he is
 * none of them.
 */
export function supposedOwners({ id, enabled, ownerId, isForOthers }: IMChannel): IMSession[] {
  if (!enabled || ownerId || isForOthers) return [];
  const direct = useIMChannelStore
    .getState()
    .getSessionsByChannel(id)
    .filter(({ isDirect, userId }) => isDirect && userId);
  return direct.toSorted((a, b) => b.lastActiveAt - a.lastActiveAt);
}
