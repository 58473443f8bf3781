import type {
  ChatAssistantMessage,
  ChatToolCall,
  TimelinePart,
  TimelineTextPart,
} from "../../../shared/conversation.ts";
import { isDelegateCall } from "../../messages/timeline/toolTree.ts";

export interface CallPart {
  id: string;
  /** The record of this tool call; undefined if the message has none. */
  call: ChatToolCall | undefined;
  /** Whether the call hands work to an expert. */
  isExpert: boolean;
  agentName: string | undefined;
}

/** The parts of an agent's turn, sorted by kind. */
export interface AnswerParts {
  thoughts: TimelineTextPart[];
  calls: CallPart[];
  /** What the agent has said while it was working. */
  remarks: TimelineTextPart[];
  /** Empty until the turn has ended. */
  answer: string;
}

export function partsOf({ timeline = [], toolCalls = [] }: ChatAssistantMessage): AnswerParts {
  const texts = timeline.filter(isText);
  const spoken = texts.filter(({ type }) => type !== "thinking");
  const calls = timeline.flatMap((part): CallPart[] => {
    if (isText(part)) return [];
    const call = toolCalls.find(({ id }) => id === part.toolCallId);
    if (call?.hidden) return [];
    const isExpert = part.type === "delegate" || (call !== undefined && isDelegateCall(call));
    return [{ id: part.id, call, isExpert, agentName: part.agentName }];
  });
  return {
    thoughts: texts.filter(({ type }) => type === "thinking"),
    calls,
    remarks: spoken.filter(({ status }) => status !== "final"),
    answer: spoken
      .filter(({ status }) => status === "final")
      .map(({ content }) => content)
      .join("\n"),
  };
}

function isText(part: TimelinePart): part is TimelineTextPart {
  return part.type !== "tool" && part.type !== "delegate";
}
