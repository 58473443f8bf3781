import type { ChatAssistantMessage, ChatConversation } from "../../../shared/conversation.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { getFriendlyToolName } from "../../messages/tools/toolNames.ts";
import { partsOf } from "../answers/partsOf.ts";

const NAMED_TOOLS = 3;

/** Searches from the end, so that a long conversation takes no longer than a short one. */
export function lastAnswerOf({ messages }: ChatConversation): ChatAssistantMessage | undefined {
  return messages.findLast((message): message is ChatAssistantMessage => message.role === "assistant");
}

/** What the agent has said while it was working, without the answer. */
export function collectMidText(message: ChatAssistantMessage): string {
  const { remarks } = partsOf(message);
  return remarks
    .map(({ content }) => content.trim())
    .filter(Boolean)
    .join("\n");
}

export function collectFinalText(message: ChatAssistantMessage): string {
  return partsOf(message).answer.trim() || textOf(message).trim();
}

/** The tools that the agent is using or, if there are none, the last ones that it has used. */
export function getActiveToolNames({ toolCalls = [] }: ChatAssistantMessage): string[] {
  const executing = toolCalls.filter((call) => call.isExecuting);
  const named = executing.length > 0 ? executing : toolCalls.slice(-NAMED_TOOLS);
  return [...new Set(named.map(({ name }) => getFriendlyToolName(name)))];
}

/** The experts that the agent has handed work to, in the order of the tool calls. */
export function getExpertNamesFromToolCalls({ toolCalls = [] }: ChatAssistantMessage): string[] {
  const names = toolCalls.map(({ input, agentName }) => input.agent_name || input.agentName || agentName);
  return [...new Set(names.filter((name): name is string => typeof name === "string" && name !== ""))];
}
