import { useSettingsStore } from "../../settings/settingsStore.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { personOf } from "../inbound/SessionMapper.ts";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel, IMSession } from "../store/IMChannel.ts";

const MOST_NAMES = 5;

let notice: string | undefined;

/** One notice for all who have written to the user's bots: until he says which of them he is, he is a stranger there. */
export function askWhoIsUser(): void {
  const writers = Object.values(useIMChannelStore.getState().channels).flatMap(supposedOwners);
  const { addToast, removeToast } = useToastStore.getState();
  if (notice) removeToast(notice);
  notice = undefined;
  if (writers.length === 0) return;
  const texts = getTexts(imChannelSettingsTexts);
  const names = [...new Set(writers.map(personOf))];
  notice = addToast({
    type: "info",
    title: texts.whoAreYou,
    message: names.slice(0, MOST_NAMES).join(texts.nameSeparator) + (names.length > MOST_NAMES ? " …" : ""),
    duration: 0,
    actions: [
      {
        label: texts.chooseYourself,
        onClick: () => useSettingsStore.getState().openSystemSettings("im-channels"),
      },
    ],
  });
}

/** The direct chats with the bot, newest first; none once the user has said who he is, or that he is none of them. */
export function supposedOwners({ id, enabled, ownerId, isForOthers }: IMChannel): IMSession[] {
  if (!enabled || ownerId || isForOthers) return [];
  const direct = useIMChannelStore
    .getState()
    .getSessionsByChannel(id)
    .filter(({ isDirect, userId }) => isDirect && userId);
  return direct.toSorted((a, b) => b.lastActiveAt - a.lastActiveAt);
}
