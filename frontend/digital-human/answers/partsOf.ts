import type {
  ChatAssistantMessage,
  ChatToolCall,
  TimelinePart,
  TimelineTextPart,
} from "../../../shared/conversation.ts";
import { isDelegateCall } from "../../messages/timeline/toolTree.ts";

export interface CallPart {
  id: string;
  /** Missing when the message has no record of it. */
  call: ChatToolCall | undefined;
  /** The expert that it hands work to. */
  isExpert: boolean;
  agentName: string | undefined;
}

/** A turn's timeline, sorted by kind. */
export interface AnswerParts {
  thoughts: TimelineTextPart[];
  calls: CallPart[];
  /** What it has said on its way. */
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
