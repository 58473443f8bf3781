import type {
  ChatAssistantMessage,
  ChatToolCall,
  TimelinePart,
  TimelineTextPart,
} from "../../../shared/conversation.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { executionStepsToTimeline } from "../timeline/legacyTimeline.ts";

interface Answer {
  text: string;
  /** The rest of the timeline: tool calls, thoughts and earlier texts. */
  work: TimelinePart[];
}

/**
 * Separates the answer from the rest of a message's timeline. While the answer is being written, it is the timeline's
 * last text. It is taken out from its first word on, so that it neither jumps nor is drawn anew when the turn ends.
 */
export function answerOf(message: ChatAssistantMessage): Answer {
  const timeline = timelineOf(message);
  const content = textOf(message);
  const last = timeline.at(-1);
  const part = timeline.find(isFinal) ?? (last && isText(last) ? last : undefined);
  // When a turn has failed, the message's content may explain the failure. The last text in the timeline is then not
  // the answer, but what the model wrote before it failed, and stays in the timeline.
  const isOther = part && content && part.status !== "final" && part.content !== content;
  if (!part || isOther) return { text: content, work: timeline };
  return { text: content || part.content, work: timeline.filter((other) => other !== part) };
}

function isText(part: TimelinePart): part is TimelineTextPart {
  return part.type === "text" || part.type === "commentary";
}

function isFinal(part: TimelinePart): part is TimelineTextPart {
  return isText(part) && part.status === "final";
}

/** Older messages have no timeline. Theirs is made from their steps, or else from their tool calls. */
function timelineOf(message: ChatAssistantMessage): TimelinePart[] {
  const { timeline = [], executionSteps = [], toolCalls } = message;
  if (timeline.length > 0) {
    const hidden = new Set(toolCalls?.filter((call) => call.hidden).map(({ id }) => id));
    return timeline.filter((part) => !("toolCallId" in part && hidden.has(part.toolCallId)));
  }
  if (executionSteps.length > 0) return executionStepsToTimeline(executionSteps);
  return toolCallsOf(message).map(({ id }) => ({ id, type: "tool", stepId: id, toolCallId: id }));
}

/** The calls that the user may see. */
export function toolCallsOf(message: ChatAssistantMessage): ChatToolCall[] {
  const { id, toolCalls = [], toolCallsForContext = [] } = message;
  if (toolCalls.length > 0) return toolCalls.filter((call) => !call.hidden);
  return toolCallsForContext.map((call, place) => ({
    ...call,
    id: call.id ?? `${id}-ctx-${place}`,
    isExecuting: false,
  }));
}
