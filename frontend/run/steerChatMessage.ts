import { steerChatRun } from "../../shared/api/chat.ts";
import type { ChatImageAttachment } from "../../shared/conversationFiles.ts";
import type { RunOrigin } from "../../shared/RunOrigin.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { getConversationActiveModelAndProvider } from "../settings/providers/providerSelection.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { apiHeaders, getApiBase } from "../shell/api/localApi.ts";
import { tellOfUnseenImages } from "./request/tellOfUnseenImages.ts";
import { makeUserContent } from "./request/userContent.ts";

const MAX_DETAIL_CHARACTERS = 300;

/** Status 409 means that no running turn could take the message: it has to be sent as a turn of its own. */
export class SteerError extends Error {
  override readonly name = "SteerError";
  readonly status: number;

  constructor(status: number, detail: string) {
    super(`Steer failed ${status}: ${detail.slice(0, MAX_DETAIL_CHARACTERS)}`);
    this.status = status;
  }
}

/**
 * Feeds a message into the conversation's running turn; the model reads it at its next step. `messageId` becomes the id
 * of the user message that shows it. With an `origin` the host takes the message only if its sender has the same rights
 * as whoever began the turn, or both are the user.
 */
export async function steerChatMessage(
  conversationId: string,
  text: string,
  images: ChatImageAttachment[] = [],
  messageId?: string,
  origin?: RunOrigin,
): Promise<void> {
  const content = makeUserContent(text, images);
  const response = await fetch(getApiBase() + steerChatRun.path, {
    method: steerChatRun.method,
    headers: apiHeaders(),
    body: JSON.stringify({ conversationId, content, messageId, origin }),
  });
  if (!response.ok) throw new SteerError(response.status, await response.text().catch(() => ""));
  const choice = useChatStore.getState().conversationIndex.get(conversationId)?.activeModel;
  const model = getConversationActiveModelAndProvider(useSettingsStore.getState(), choice);
  if (model) tellOfUnseenImages(content, model);
}
