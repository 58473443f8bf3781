import { splitAttachmentMarkers, withAttachmentMarkers } from "../../shared/attachmentMarkers.ts";
import { BuiltinAgentProtection } from "../../shared/BuiltinAgentProtection.ts";
import type { ChatAssistantMessage } from "../../shared/conversation.ts";
import type { ChatFileAttachment } from "../../shared/conversationFiles.ts";
import type { ExpertPackage } from "../../shared/experts.ts";
import { generateId } from "../../shared/generateId.ts";
import {
  type ConversationExecutionMode,
  GENERAL_CONVERSATION_MODE,
  normalizeConversationExecutionMode,
} from "../../shared/run.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { useWorkspaceStore } from "../conversations/workspace/workspaceStore.ts";
import type { RunnableModel } from "../settings/providers/providerSelection.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { materializeConversationFiles } from "../shell/desktopBridge/conversationFiles.ts";
import { scratchWorkspaceService } from "../shell/ScratchWorkspaceService.ts";
import type { BackendChatOptions } from "./BackendChatOptions.ts";
import { ChatExpertRoutingPolicy } from "./identity/ChatExpertRoutingPolicy.ts";
import {
  ConversationRunIdentityResolver,
  type RunIdentity,
} from "./identity/ConversationRunIdentityResolver.ts";
import { prepareChatModel, requireChatModel } from "./request/configuredModels.ts";
import type { ShownTurn } from "./request/createRunInput.ts";
import { imageAttachmentPersistence } from "./request/ImageAttachmentPersistence.ts";
import { inRequests } from "./request/inRequests.ts";
import { makeUserContent } from "./request/userContent.ts";
import { runSources } from "./runSources.ts";
import { emptyAnswer } from "./stream/AnswerWriter.ts";

export interface BegunTurn {
  turn: ShownTurn;
  /** The empty message for the answer. */
  answer: ChatAssistantMessage;
  /** Not awaited yet. Rejects when the provider has no key, or the hosted model service refuses it. */
  model: Promise<RunnableModel>;
}

/**
 * Shows the user's message and an empty answer, once nothing can refuse the turn any more. Until then the conversation
 * stays as it is.
 */
export async function beginTurn(
  conversationId: string,
  text: string,
  options: BackendChatOptions,
  signal: AbortSignal,
): Promise<BegunTurn> {
  const entry = useChatStore.getState().conversationIndex.get(conversationId);
  if (!entry) throw new Error(`There is no conversation ${conversationId}`);
  requireChatModel(entry.activeModel);
  const model = prepareChatModel(entry.activeModel);
  // The failure is reported where the model is awaited.
  model.catch(() => {});
  const chosenFolder = "workspacePath" in options ? options.workspacePath : entry.workspacePath;
  const { findGrounds } = options;
  const bound = findGrounds
    ? GENERAL_CONVERSATION_MODE
    : normalizeConversationExecutionMode(entry.executionMode);
  const needed = bound.kind === "expert" ? bound.expertId : undefined;
  const experts = findGrounds ? [] : await runSources().experts(chosenFolder ?? null, needed);
  const identity = resolveIdentity(bound, experts);
  // Make sure of the model before messages are replaced: without one they would vanish from the screen and come back.
  if (options.replaceFrom) await model;
  const [images, files, workspacePath] = await Promise.all([
    imageAttachmentPersistence.materialize(conversationId, options.images ?? [], signal),
    storeFiles(conversationId, options.files ?? [], signal),
    chosenFolder || scratchWorkspaceService.create(),
  ]);
  signal.throwIfAborted();

  const loopId = generateId();
  // The text of a message that is sent again still has markers with the paths of its attachments.
  const said = splitAttachmentMarkers(text);
  const attachedPaths = [...said.paths, ...files.flatMap(({ filePath }) => filePath ?? [])];
  const userMessage: ShownTurn["userMessage"] = {
    id: generateId(),
    role: "user",
    content: makeUserContent(
      withAttachmentMarkers(said.text, attachedPaths),
      imageAttachmentPersistence.toReferences(images),
    ),
    timestamp: Date.now(),
    loopId,
    ...(options.origin && { origin: options.origin }),
  };
  const answer = emptyAnswer(loopId, sourceExpertOf(identity));
  if (!entry.workspacePath) adoptWorkspace(conversationId, workspacePath);
  // The conversation was bound to its expert by name. Store the expert's id instead: the name may change.
  if (bound.kind === "expert" && identity.expert?.expertId !== bound.expertId) {
    useChatStore.getState().setConversationExecutionMode(conversationId, identity.executionMode);
  }
  useChatStore.getState().beginRun(conversationId, userMessage, answer, options.replaceFrom);
  return {
    turn: {
      conversationId,
      text: said.text,
      attachedPaths,
      userMessage,
      assistantMessageId: answer.id,
      workspacePath,
      identity,
      protectedAgentNames: experts.filter(BuiltinAgentProtection.isBuiltin).map(({ name }) => name),
      digitalHumanProductId: options.digitalHumanProductId ?? entry.digitalHumanProductId,
      findGrounds,
    },
    answer,
    model,
  };
}

function resolveIdentity(mode: ConversationExecutionMode, experts: readonly ExpertPackage[]): RunIdentity {
  const { disabledAgents } = useSettingsStore.getState();
  const { availableAgents } = new ChatExpertRoutingPolicy().resolve(experts, disabledAgents);
  return new ConversationRunIdentityResolver().resolve(mode, experts, availableAgents);
}

function sourceExpertOf({ expert }: RunIdentity): ChatAssistantMessage["sourceExpert"] {
  if (!expert) return undefined;
  const { expertId, name, avatar = "", description } = expert;
  return { expertId, name, avatar, description };
}

function storeFiles(
  conversationId: string,
  files: ChatFileAttachment[],
  signal: AbortSignal,
): Promise<ChatFileAttachment[]> {
  return inRequests(
    files,
    signal,
    async (batch) => (await materializeConversationFiles(conversationId, batch)).files,
  );
}

/** Makes this turn's folder the conversation's, so that later turns work there too. */
function adoptWorkspace(conversationId: string, workspacePath: string): void {
  const { setConversationWorkspace, activeConversationId } = useChatStore.getState();
  setConversationWorkspace(conversationId, workspacePath);
  if (activeConversationId === conversationId) useWorkspaceStore.getState().setWorkspace(workspacePath);
}
