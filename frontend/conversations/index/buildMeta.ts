import type { ChatConversation, ConversationIndexEntry } from "../../../shared/conversation.ts";
import type { EveryMember } from "../../../shared/EveryMember.ts";
import { normalizeConversationExecutionMode } from "../../../shared/run.ts";

/** The index entry of a whole conversation record that comes from outside. It keeps no model of its own. */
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
