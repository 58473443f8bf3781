/*
 * Watches the chat store and, when the open conversation goes from running to completed, opens one
 * file that its last loop wrote. The path is picked from the messages, resolved to a source and
 * handed to the preview store. Resolving takes time, so only afterwards is it checked whether the
 * conversation is still open and the user is not typing.
 */
import type { ChatMessage } from "../../../shared/conversation.ts";
import { isUserFacingDeliverablePath } from "../../../shared/fileEffects.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { resolveFileSource } from "../../conversations/outputs/outputSnapshots.ts";
import { isImageFile } from "../../messages/files/fileTypes.ts";
import { writtenFiles } from "../../messages/files/turnDeliverables.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { webPageHasKeyboard } from "../../shell/webPageHasKeyboard.ts";
import { usePreviewStore } from "./previewStore.ts";

const log = createLogger("preview");

/** When a turn of the open conversation has ended, the last document that it made opens beside the chat. */
export function showDeliverables(): Stop {
  return useChatStore.subscribe(({ activeConversationId: id, conversations, conversationIndex }, before) => {
    const conversation = conversations[id ?? ""];
    // The former state must show the same conversation running. So loading a finished one opens
    // nothing, and later changes to a completed one do not open its file again.
    if (!id || conversation?.status !== "completed" || before.conversations[id]?.status !== "running") return;
    const path = lastDeliverable(conversation.messages);
    if (!path) return;
    const workspacePath = conversationIndex.get(id)?.workspacePath ?? null;
    show(id, path, workspacePath).catch((error) => log.warn("A finished file could not be shown", error));
  });
}

function lastDeliverable(messages: readonly ChatMessage[]): string | undefined {
  const loopId = messages.at(-1)?.loopId;
  const calls = messages
    .filter((message) => message.role === "assistant" && message.loopId === loopId)
    .flatMap((message) => (message.role === "assistant" && message.toolCalls) || []);
  const paths = writtenFiles(calls)
    .map(({ path }) => path)
    .filter(isUserFacingDeliverablePath);
  // Of report.docx and a later chart.png, report.docx is taken. A picture opens only if there is
  // no other kind of deliverable.
  return paths.findLast((path) => !isImageFile(path)) ?? paths.at(-1);
}

async function show(conversationId: string, path: string, workspacePath: string | null): Promise<void> {
  const source = await resolveFileSource(conversationId, path, workspacePath);
  const isStillOpen = useChatStore.getState().activeConversationId === conversationId;
  if (source.status !== "available" || !isStillOpen || isTypingInWorkbench()) return;
  // With `false`, a folded panel stays folded, because the user did not ask for this file.
  usePreviewStore.getState().openPreview(source.path, false);
}

/** While the user types in the workbench, no other tab may open over the text. */
function isTypingInWorkbench(): boolean {
  if (webPageHasKeyboard()) return true;
  const focused = document.activeElement;
  // While the focus is inside a frame, `activeElement` is the frame itself, so a focused frame
  // counts as typing.
  return Boolean(
    focused?.closest(".workbench-sheet") &&
      (focused.matches("input, textarea, iframe") || (focused as HTMLElement).isContentEditable),
  );
}
