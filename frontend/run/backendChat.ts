import type { ChatAssistantMessage } from "../../shared/conversation.ts";
import { onFlush } from "../shell/pageLifecycle.ts";
import { ConversationRunCoordinator } from "./admission/ConversationRunCoordinator.ts";
import type { BackendChatOptions } from "./BackendChatOptions.ts";
import { RunRefusedError } from "./RunRefusedError.ts";
import { runBackendChatOnce } from "./runBackendChatOnce.ts";

const conversationRuns = new ConversationRunCoordinator();
// A closing page stops its runs and waits here until they have ended. Otherwise the next start would believe that a
// crash had cut them off.
onFlush(() => conversationRuns.waitUntilAllIdle());

/**
 * Runs one turn of the conversation and gives the messages of its answer, also when the user has stopped it. The store
 * may no longer hold the conversation by then. A run that was not accepted fails with a `RunRefusedError`, any other
 * with the error that its answer shows. The chat store's `cancelStreaming` stops the run at any moment.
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
