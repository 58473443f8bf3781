import type { ChatAssistantMessage } from "../../shared/conversation.ts";
import { onFlush } from "../shell/pageLifecycle.ts";
import { ConversationRunCoordinator } from "./admission/ConversationRunCoordinator.ts";
import type { BackendChatOptions } from "./BackendChatOptions.ts";
import { RunRefusedError } from "./RunRefusedError.ts";
import { runBackendChatOnce } from "./runBackendChatOnce.ts";

const conversationRuns = new ConversationRunCoordinator();
// A page that is about to go stops its runs. They must be over, or the next start takes them for cut off.
onFlush(() => conversationRuns.waitUntilAllIdle());

/**
 * Runs one turn of the conversation; gives the messages of its answer when it has ended, also when the user has stopped
 * it. The page may no longer hold the conversation by then. Before `onRunStarted` it fails with a
 * `RunRefusedError`, after it with what the answer shows as its error. The chat store's `cancelStreaming` stops it at
 * any moment.
 */
export async function runBackendChat(
  conversationId: string,
  text: string,
  options: BackendChatOptions = {},
): Promise<ChatAssistantMessage[]> {
  const answers = await conversationRuns.submit(conversationId, () =>
    runBackendChatOnce(conversationId, text, options),
  );
  if (answers === "busy") throw new RunRefusedError("busy", "The conversation is still running");
  return answers;
}

/** Resolves when the conversation's run, if there is one, has ended. */
export function waitForBackendChatIdle(conversationId: string): Promise<void> {
  return conversationRuns.waitUntilIdle(conversationId);
}
