import { useSettingsStore } from "../../settings/settingsStore.ts";
import { sendNotification } from "../../shell/desktopBridge/notifications.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { channelWithId, useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel, RefusedSender } from "../store/IMChannel.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";

const MOST_SENDERS = 20;
const LONGEST_TEXT = 300;

/**
 * Keeps what somebody has written whom the channel does not let in, for the user to see: it may be an order. True for the
 * first that he writes to the bot alone.
 */
export function noteRefused(
  { senderId, senderName, text, isDirect }: NormalizedIMMessage,
  { id, name }: IMChannel,
): boolean {
  const refused = channelWithId(id)?.refused ?? [];
  const earlier = refused.find((one) => one.senderId === senderId);
  const others = refused.filter((one) => one !== earlier);
  const isTold = isDirect || earlier?.isTold === true;
  const note = { senderId, senderName, text: text.slice(0, LONGEST_TEXT), time: Date.now(), isTold };
  useIMChannelStore.getState().updateChannel(id, { refused: [note, ...others].slice(0, MOST_SENDERS) });
  if (!earlier) tellUser(note, name);
  return isDirect && !earlier?.isTold;
}

function tellUser({ senderName, senderId, text }: RefusedSender, channel: string): void {
  const texts = getTexts(imChannelSettingsTexts);
  const title = format(texts.refusedNotice, { name: senderName || senderId, channel });
  useToastStore.getState().addToast({
    type: "warning",
    title,
    message: text,
    actions: [
      {
        label: texts.showRefused,
        onClick: () => useSettingsStore.getState().openSystemSettings("im-channels"),
      },
    ],
  });
  sendNotification(title, text, { onlyWhenMinimized: true }).catch(() => {});
}
