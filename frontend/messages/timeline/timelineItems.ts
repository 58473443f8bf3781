import type {
  ChatToolCall,
  TimelinePart,
  TimelineTextPart,
  TimelineToolPart,
} from "../../../shared/conversation.ts";
import { activityItemOf, isSubagentActivity } from "../subagents/subagentActivity.ts";

/** What the timeline shows as one row, or as one piece of text. */
export type TimelineItem =
  | { kind: "thinking"; id: string; part: TimelineTextPart }
  | { kind: "text"; id: string; part: TimelineTextPart }
  | { kind: "subagent"; id: string; part: TimelineToolPart }
  | { kind: "tool-batch"; id: string; parts: TimelineToolPart[] };

/** Tool calls that follow each other directly form one batch; any text or delegation between them ends it. */
export function buildTimelineItems(
  parts: readonly TimelinePart[],
  toolCalls: ReadonlyMap<string, ChatToolCall>,
): TimelineItem[] {
  const items: TimelineItem[] = [];
  let batch: TimelineToolPart[] | undefined;
  for (const part of parts) {
    switch (part.type) {
      case "tool":
      case "delegate":
        if (isSubagentActivity(activityItemOf(part, toolCalls.get(part.toolCallId)))) {
          batch = undefined;
          items.push({ kind: "subagent", id: `subagent-${part.id}`, part });
          break;
        }
        if (!batch) {
          batch = [];
          items.push({ kind: "tool-batch", id: `tool-batch-${part.id}`, parts: batch });
        }
        batch.push(part);
        break;
      case "thinking":
      case "text":
      case "commentary":
        batch = undefined;
        if (part.content.trim() && part.status !== "final") {
          items.push({ kind: part.type === "thinking" ? "thinking" : "text", id: part.id, part });
        }
    }
  }
  return items;
}
