import { onFlush } from "../shell/pageLifecycle.ts";
import { ConversationRunCoordinator } from "./admission/ConversationRunCoordinator.ts";
import type { BackendChatOptions } from "./BackendChatOptions.ts";
import { RunRefusedError } from "./RunRefusedError.ts";
import { runBackendChatOnce } from "./runBackendChatOnce.ts";

const conversationRuns = new ConversationRunCoordinator();
// A page that is about to go stops its runs. They must be over, or the next start takes them for cut off.
onFlush(() => conversationRuns.waitUntilAllIdle());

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
