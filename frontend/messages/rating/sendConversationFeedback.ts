import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { MAX_REQUEST_BYTES } from "../../conversations/share/ShareBundle.ts";
import { shortenBundle } from "../../conversations/share/shortenBundle.ts";
import { runSources } from "../../run/runSources.ts";
import { APP_VERSION } from "../../shell/appVersion.ts";
import { fetchUrlText } from "../../shell/desktopBridge/outsideFetch.ts";
import { getDeviceId } from "../../shell/deviceId.ts";
import { serviceAddress } from "../../shell/services.ts";
import type { Rating } from "./Rating.ts";

const TIMEOUT_MS = 60_000;

/** Sends a rating, with its conversation, to the maker of the program. */
export async function sendConversationFeedback(
  rating: Rating,
  conversationId: string,
  messageId: string,
): Promise<void> {
  const address = serviceAddress("feedback", "/api/feedback/index.php");
  if (!address) return;
  const { conversations, exportConversationForShare } = useChatStore.getState();
  const [bundle, account] = await Promise.all([
    exportConversationForShare(conversationId),
    runSources().account(),
  ]);
  const record = {
    deviceId: getDeviceId(),
    conversationId,
    messageId,
    rating,
    skillName: conversations[conversationId]?.activeSkills?.[0] ?? null,
    appVersion: APP_VERSION,
    timestamp: Date.now(),
    conversation: bundle,
    loginName: account?.loginName ?? null,
    accountCode: account?.accountCode ?? null,
  };
  let body = JSON.stringify(record);
  // The host gets the body as a string inside other JSON, so the limit applies to its escaped form.
  const surplus = new Blob([JSON.stringify(body)]).size - MAX_REQUEST_BYTES;
  if (bundle && surplus > 0)
    body = JSON.stringify({ ...record, conversation: shortenBundle(bundle, surplus) });
  await fetchUrlText(address, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body,
    timeout: TIMEOUT_MS,
  });
}
