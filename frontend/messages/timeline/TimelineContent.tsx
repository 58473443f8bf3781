/*
 * Maps the items of a turn's timeline to their rows, in order. Thinking and text are drawn one by
 * one, subagent items are gathered into a single card, and what remains are batches of tool calls.
 * Calls are looked up by id in a shared map.
 */
import type { ChatToolCall } from "../../../shared/conversation.ts";
import { MarkdownRenderer } from "../markdown/MarkdownRenderer.tsx";
import { SubagentActivityCard } from "../subagents/SubagentActivityCard.tsx";
import { activityItemOf } from "../subagents/subagentActivity.ts";
import { ThinkingRow } from "./ThinkingRow.tsx";
import { ToolBatchRow } from "./ToolBatchRow.tsx";
import type { TimelineItem } from "./timelineItems.ts";

interface TimelineContentProps {
  items: readonly TimelineItem[];
  toolCalls: ReadonlyMap<string, ChatToolCall>;
  /** The turn is running. */
  isActive: boolean;
  /** The answer is being written below the timeline. */
  isAnswering: boolean;
}

export function TimelineContent({ items, toolCalls, isActive, isAnswering }: TimelineContentProps) {
  // Filtering keeps the same objects, so the first delegation can be recognised below by identity.
  const delegations = items.filter((item) => item.kind === "subagent");
  return items.map((item) => {
    if (item.kind === "thinking") return <ThinkingRow key={item.id} part={item.part} isActive={isActive} />;
    if (item.kind === "text") return <MarkdownRenderer key={item.id} content={item.part.content} />;
    if (item.kind === "subagent") {
      // One card shows all subagents of the turn. It stands where the first of them was launched.
      if (item !== delegations[0]) return null;
      // The map may lack a call; activityItemOf then builds the item from the part alone.
      const activity = delegations.map(({ part }) => activityItemOf(part, toolCalls.get(part.toolCallId)));
      return <SubagentActivityCard key={item.id} items={activity} />;
    }
    // The last batch stops being the latest as soon as the answer is being written, since the
    // answer follows it.
    return (
      <ToolBatchRow
        key={item.id}
        parts={item.parts}
        toolCalls={toolCalls}
        isActive={isActive}
        isLatest={item === items.at(-1) && !isAnswering}
      />
    );
  });
}
