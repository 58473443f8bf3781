import { generateId } from "../../../shared/generateId.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useChatStore } from "../chat/chatStore.ts";
import { conversationIndexComplete } from "../index/conversationIndex.ts";
import { clearCheckpoint, findOrphanedCheckpoints, type RunCheckpoint } from "./runCheckpoints.ts";

/**
 * Only conversations that changed within this time are searched. Older ones can have no checkpoint that still counts.
 */
const SEARCHED_MS = 24 * 3_600_000;

const log = createLogger("interruptedRuns");

/** The search needs the complete index, to know all conversations. The start of the program does not wait for it. */
export function startInterruptedRunsRecovery(): undefined {
  conversationIndexComplete()
    .then(recoverInterruptedRuns)
    .catch((error) => log.warn("Interrupted runs could not be looked for", error));
}

/** Adds a notice to each conversation whose run was cut off when the program ended. */
async function recoverInterruptedRuns(): Promise<void> {
  const recent = [...useChatStore.getState().conversationIndex.values()].filter(
    ({ updatedAt }) => Date.now() - updatedAt < SEARCHED_MS,
  );
  for (const checkpoint of await findOrphanedCheckpoints(recent.map(({ id }) => id))) {
    const { loadConversation, addMessage } = useChatStore.getState();
    await loadConversation(checkpoint.conversationId);
    if (!showsInterruption(checkpoint.conversationId)) {
      addMessage(checkpoint.conversationId, {
        id: `recovery-${generateId()}`,
        role: "assistant",
        content: noticeOf(checkpoint),
        timestamp: Date.now(),
        isSystem: true,
      });
    }
    await clearCheckpoint(checkpoint.conversationId);
  }
}

/** An answer that was stored before the crash shows by itself that it was cut off, and offers to go on. */
function showsInterruption(conversationId: string): boolean {
  const last = useChatStore.getState().conversations[conversationId]?.messages.at(-1);
  return last?.role === "assistant" && last.termination?.reason === "unknown";
}

function noticeOf({ status, turnCount }: RunCheckpoint): string {
  const { chat, shellExtras } = getI18n();
  return format(shellExtras.app.recoveryInterrupted, {
    turn: turnCount,
    status: status === "tool_executing" ? chat.interruptedWhileTool : chat.interruptedWhileWaiting,
  });
}
