import { resolveModelCapabilityProfile } from "../../../runtime/models/capabilities/capabilityProfile.ts";
import type { ChatRunInput } from "../../../shared/api/chat.ts";
import { withAttachmentMarkers } from "../../../shared/attachmentMarkers.ts";
import { attachedCopyOf } from "../../../shared/attachmentName.ts";
import type { ChatUserMessage } from "../../../shared/conversation.ts";
import type { RunConfiguration } from "../../../shared/run.ts";
import { rightsOf } from "../../../shared/runRights.ts";
import { getConversationMessagesForModel, useChatStore } from "../../conversations/chat/chatStore.ts";
import { conversationDeleted } from "../../conversations/chat/conversationActions.ts";
import { replacedTurns } from "../../conversations/chat/replacedTurns.ts";
import { generatedTitleGate } from "../../conversations/titles/generatedTitleGate.ts";
import type { RunnableModel } from "../../settings/providers/providerSelection.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { findAttachmentOrigin } from "../../shell/desktopBridge/conversationFiles.ts";
import type { AnswerGrounds, BackendChatOptions } from "../BackendChatOptions.ts";
import type { RunIdentity } from "../identity/ConversationRunIdentityResolver.ts";
import { runSources } from "../runSources.ts";
import { buildSkillContext } from "../skills/buildSkillContext.ts";
import { AgUiMessageMapper } from "./AgUiMessageMapper.ts";
import { prepareImageModel, runProvider } from "./configuredModels.ts";
import { getConversationMcpServers } from "./conversationMcpServers.ts";
import { tellOfUnseenImages } from "./tellOfUnseenImages.ts";

const MAX_HISTORY_CHARACTERS = 8_000_000;
const MAX_ANSWER_TURNS = 3;

/** A turn whose messages the conversation shows already, but which has not been sent to the host. */
export interface ShownTurn {
  conversationId: string;
  /** What the user wrote, without the markers of attachments. */
  text: string;
  attachedPaths: string[];
  userMessage: ChatUserMessage & { loopId: string };
  assistantMessageId: string;
  workspacePath: string;
  identity: RunIdentity;
  /** Names of the built-in experts, which the agent may not overwrite. */
  protectedAgentNames: string[];
  digitalHumanProductId?: string;
  findGrounds?: BackendChatOptions["findGrounds"];
}

/**
 * Conversations in which a model has answered since the page was loaded. The host remembers what was said there, so
 * that later turns send only the new message.
 */
const sessionBootstrapSent = new Set<string>();
conversationDeleted.on((conversationId) => sessionBootstrapSent.delete(conversationId));

export function markHistorySent(conversationId: string): void {
  sessionBootstrapSent.add(conversationId);
}

export async function createRunInput(turn: ShownTurn, model: RunnableModel): Promise<ChatRunInput> {
  const { conversationId, workspacePath, identity } = turn;
  const { origin } = turn.userMessage;
  const rights = rightsOf(origin);
  if (!rights.isUnattended) tellOfUnseenImages(turn.userMessage.content, model);
  if (turn.findGrounds) return createAnswerInput(turn, model, await turn.findGrounds());
  const { expert, agents, executionMode } = identity;
  const skills = await buildSkillContext(turn.text, conversationId, workspacePath, expert, rights);
  const imageGeneration = await prepareImageModel();
  const said = withAttachmentMarkers(skills.cleanMessage, turn.attachedPaths);
  const originals = rights.hearsMemory ? await originalsOf(turn.attachedPaths) : [];
  const messages = await messagesOf(turn, [said, ...originals].join("\n"));
  const jovApiConfig = await runSources().cloudAccess();
  const { agentMaxTurns, permissionMode } = useSettingsStore.getState();
  return inputOf(turn, model, messages, {
    imageGeneration,
    maxTurns: agentMaxTurns ?? null,
    mcpServers: await getConversationMcpServers(conversationId),
    skillCatalog: skills.skillCatalog,
    activeSkillInstructions: skills.activeSkillInstructions,
    activeSkills: skills.activeSkills,
    activeSkill: skills.activeSkills[0] ?? null,
    agents: [...agents],
    protectedAgentNames: turn.protectedAgentNames,
    unsavedFiles: runSources().unsavedFiles(),
    executionMode,
    permissionMode,
    origin,
    chatPlatform: useChatStore.getState().conversationIndex.get(conversationId)?.imPlatform,
    autoTitlePending: generatedTitleGate.isPending(conversationId),
    digitalHumanProductId: turn.digitalHumanProductId,
    jovApiConfig,
  });
}

/**
 * Tells the model where the attached files came from: the chat holds only copies, and the user expects changes in his
 * own file.
 */
async function originalsOf(attachedPaths: readonly string[]): Promise<string[]> {
  const notes = attachedPaths.map(async (path) => {
    const copy = attachedCopyOf(path);
    const original =
      copy && (await findAttachmentOrigin(copy.conversationId, copy.name).catch(() => undefined))?.path;
    // A backtick would end the quoted path, and the rest of the file's name, which a stranger may have chosen, would
    // pass for the user's words.
    return original && !original.includes("`")
      ? `[\`${copy.name}\` is a copy. The user's own file: \`${original}\`]`
      : [];
  });
  return (await Promise.all(notes)).flat();
}

async function createAnswerInput(
  turn: ShownTurn,
  model: RunnableModel,
  { instructions, selectedKbIds }: AnswerGrounds,
): Promise<ChatRunInput> {
  const system = { id: `system:${turn.userMessage.id}`, role: "system" as const, content: instructions };
  return inputOf(turn, model, [system, ...(await messagesOf(turn, turn.text))], {
    maxTurns: MAX_ANSWER_TURNS,
    mcpServers: [],
    skillCatalog: [],
    activeSkillInstructions: "",
    activeSkill: null,
    agents: [],
    origin: turn.userMessage.origin,
    kbOnlyMode: true,
    selectedKbIds,
    kbApiConfig: await runSources().cloudAccess(),
  });
}

function inputOf(
  turn: ShownTurn,
  { provider, modelId }: RunnableModel,
  messages: ChatRunInput["messages"],
  configuration: Partial<RunConfiguration>,
): ChatRunInput {
  const { visionInput, contextWindow } = resolveModelCapabilityProfile(modelId, {
    provider,
    model: provider.models.find(({ id }) => id === modelId),
  });
  return {
    threadId: turn.conversationId,
    runId: turn.userMessage.loopId,
    messages,
    tools: [],
    context: [],
    forwardedProps: {
      tavo: {
        ...configuration,
        assistantMessageId: turn.assistantMessageId,
        replacedMessageIds: replacedTurns
          .get(turn.conversationId)
          ?.messages.flatMap(({ id, role }) => (role === "user" ? id : [])),
        workspacePath: turn.workspacePath,
        provider: runProvider(provider),
        model: modelId,
        visionInput,
        maxOutputTokens: useSettingsStore.getState().maxOutputTokens,
        contextWindow,
      },
    },
  };
}

/** This turn's message alone, or the whole conversation when the host may not know it. */
async function messagesOf(turn: ShownTurn, currentUserText: string): Promise<ChatRunInput["messages"]> {
  const { conversationId, userMessage } = turn;
  const mapper = new AgUiMessageMapper();
  if (sessionBootstrapSent.has(conversationId))
    return mapper.mapCurrentTurn(userMessage, { currentUserText });
  const history = await getConversationMessagesForModel(conversationId);
  return newestThatFit(
    mapper.mapConversation(history, { currentUserMessageId: userMessage.id, currentUserText }),
  );
}

/**
 * Leaves out the oldest messages of a huge history: no model reads that much, and the host would refuse the whole
 * request.
 */
function newestThatFit(messages: ChatRunInput["messages"]): ChatRunInput["messages"] {
  let size = 0;
  const firstLeftOut = messages.findLastIndex((message) => {
    size += JSON.stringify(message).length;
    return size > MAX_HISTORY_CHARACTERS;
  });
  return messages.slice(Math.min(firstLeftOut + 1, messages.length - 1));
}
