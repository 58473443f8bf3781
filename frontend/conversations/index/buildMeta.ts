import type { ChatConversation, ConversationIndexEntry } from "../../../shared/conversation.ts";
import type { EveryMember } from "../../../shared/EveryMember.ts";
import { normalizeConversationExecutionMode } from "../../../shared/run.ts";

/**
 * Makes the index entry of an imported conversation, or of one that an old version stored. Its choice of a model is
 * left out.
 */
export function buildMeta(
  conversation: ChatConversation,
): EveryMember<Omit<ConversationIndexEntry, "activeModel" | "aux">> {
  const { executionMode } = conversation;
  return {
    id: conversation.id,
    title: conversation.title,
    createdAt: conversation.createdAt,
    updatedAt: conversation.updatedAt,
    messageCount: conversation.messages.length,
    workspacePath: conversation.workspacePath,
    imChannelId: conversation.imChannelId,
    imPlatform: conversation.imPlatform,
    scheduledTaskId: conversation.scheduledTaskId,
    triggerId: conversation.triggerId,
    projectId: conversation.projectId,
    removedFromProject: conversation.removedFromProject,
    digitalHumanProductId: conversation.digitalHumanProductId,
    pinned: conversation.pinned,
    pinnedAt: conversation.pinnedAt,
    executionMode: executionMode && normalizeConversationExecutionMode(executionMode),
    readOnly: conversation.readOnly,
    importedFrom: conversation.importedFrom,
  };
}
