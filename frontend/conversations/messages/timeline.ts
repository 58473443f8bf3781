import type { ChatAssistantMessage, TimelinePart, TimelineTextPart } from "../../../shared/conversation.ts";
import { generateId } from "../../../shared/generateId.ts";
import { completedPart, isStreamingPart } from "./settling.ts";

export type TimelineTextType = TimelineTextPart["type"];

/** Adds text to the part that is being streamed, or begins a new part when that one is of another type. */
export function withText(
  message: ChatAssistantMessage,
  type: TimelineTextType,
  text: string,
): ChatAssistantMessage {
  const timeline = message.timeline ?? [];
  const last = timeline.at(-1);
  if (isStreamingPart(last) && last.type === type) {
    return { ...message, timeline: timeline.with(-1, { ...last, content: last.content + text }) };
  }
  const part: TimelineTextPart = { id: generateId(), type, content: text, status: "streaming" };
  return { ...message, timeline: [...timeline, part] };
}

export function withCompletedText(
  message: ChatAssistantMessage,
  type: TimelineTextType,
): ChatAssistantMessage {
  const timeline = message.timeline ?? [];
  const place = timeline.findLastIndex((part) => isStreamingPart(part) && part.type === type);
  const part = timeline[place];
  return part ? { ...message, timeline: timeline.with(place, completedPart(part)) } : message;
}

/** Adds a part to the timeline. This completes text that was still being streamed. */
export function withPart(message: ChatAssistantMessage, part: TimelinePart): ChatAssistantMessage {
  const timeline = message.timeline ?? [];
  const last = timeline.at(-1);
  const before = last ? timeline.with(-1, completedPart(last)) : timeline;
  return { ...message, timeline: [...before, part] };
}

/**
 * Marks the last text of the timeline as the answer and makes it the message's content, unless an answer is marked
 * already.
 */
export function withFinalText(message: ChatAssistantMessage): ChatAssistantMessage {
  const timeline = message.timeline ?? [];
  const isAnswer = (part: TimelinePart) => part.type === "text" || part.type === "commentary";
  if (timeline.some((part) => isAnswer(part) && "status" in part && part.status === "final")) return message;
  const place = timeline.findLastIndex(isAnswer);
  const part = timeline[place] as TimelineTextPart | undefined;
  if (!part) return message;
  return {
    ...message,
    timeline: timeline.with(place, { ...part, status: "final" }),
    ...(part.type === "text" && typeof message.content === "string" && { content: part.content }),
  };
}
