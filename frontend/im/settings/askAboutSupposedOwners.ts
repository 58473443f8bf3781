import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelSettingsTexts } from "../../shell/i18n/texts/imChannelSettings.ts";
import { useIMChannelStore } from "../store/channelStore.ts";

/** Asks once about whom an older version took for the user because he was the first to write. */
export async function askAboutSupposedOwners(): Promise<void> {
  const { channels, getSessionsByChannel, updateChannel } = useIMChannelStore.getState();
  for (const { id, name: channel, supposedOwnerId } of Object.values(channels)) {
    if (!supposedOwnerId) continue;
    const session = getSessionsByChannel(id).find(({ userId }) => userId === supposedOwnerId);
    const entry = useChatStore.getState().conversationIndex.get(session?.conversationId ?? "");
    const values = { name: entry?.title ?? supposedOwnerId, channel };
    const texts = getTexts(imChannelSettingsTexts);
    const isOwner = await requestFrontendConfirmation({
      title: format(texts.askOwnerTitle, values),
      message: format(texts.askOwnerMessage, values),
      confirmText: texts.askOwnerYes,
      cancelText: texts.askOwnerNo,
      // A key that was meant for the page must not make a customer the user.
      variant: "danger",
    });
    updateChannel(id, { supposedOwnerId: undefined, ...(isOwner && { ownerId: supposedOwnerId }) });
  }
}
