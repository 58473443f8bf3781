import { useSettingsStore } from "../../settings/settingsStore.ts";
import { sendNotification } from "../../shell/desktopBridge/notifications.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { channelWithId, useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel } from "../store/IMChannel.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";

const MOST_SENDERS = 20;
const LONGEST_TEXT = 300;

/**
 * Keeps what somebody has written whom the channel does not let in, for the user to see: it may be an order. True for his
 * first message, of which the user is told.
 */
export function noteRefused(
  { senderId, senderName, text }: NormalizedIMMessage,
  { id, name }: IMChannel,
): boolean {
  const refused = channelWithId(id)?.refused ?? [];
  const others = refused.filter((one) => one.senderId !== senderId);
  const note = { senderId, senderName, text: text.slice(0, LONGEST_TEXT), time: Date.now() };
  useIMChannelStore.getState().updateChannel(id, { refused: [note, ...others].slice(0, MOST_SENDERS) });
  if (others.length < refused.length) return false;
  const texts = getTexts(imChannelSettingsTexts);
  const title = format(texts.refusedNotice, { name: senderName || senderId, channel: name });
  useToastStore.getState().addToast({
    type: "warning",
    title,
    message: note.text,
    actions: [
      {
        label: texts.showRefused,
        onClick: () => useSettingsStore.getState().openSystemSettings("im-channels"),
      },
    ],
  });
  sendNotification(title, note.text, { onlyWhenMinimized: true }).catch(() => {});
  return true;
}
