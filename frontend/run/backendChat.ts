import { ConversationRunCoordinator } from "./admission/ConversationRunCoordinator.ts";
import { RunRefusedError } from "./RunRefusedError.ts";
import { type BackendChatOptions, runBackendChatOnce } from "./runBackendChatOnce.ts";

const conversationRuns = new ConversationRunCoordinator();

/**
 * Runs one turn of the conversation; resolves when it has ended or the user has stopped it. Before
 * `onRunStarted` it fails with a `RunRefusedError`, after it with what the answer shows as its error. The chat
 * store's `cancelStreaming` stops it at any moment.
 */
export async function runBackendChat(
  conversationId: string,
  text: string,
  options: BackendChatOptions = {},
): Promise<void> {
  const admission = await conversationRuns.submit(conversationId, () =>
    runBackendChatOnce(conversationId, text, options),
  );
  if (admission === "busy") throw new RunRefusedError("busy", "The conversation is still running");
}

/** Resolves when the conversation's run, if there is one, has ended. */
export function waitForBackendChatIdle(conversationId: string): Promise<void> {
  return conversationRuns.waitUntilIdle(conversationId);
}
