import { useMemo } from "react";
import type { ChatToolCall } from "../../../shared/conversation.ts";
import { MarkdownRenderer } from "../markdown/MarkdownRenderer.tsx";
import { ThinkingRow } from "./ThinkingRow.tsx";
import { ToolBatchRow } from "./ToolBatchRow.tsx";
import type { TimelineItem } from "./timelineItems.ts";

interface TimelineContentProps {
  items: readonly TimelineItem[];
  toolCalls: readonly ChatToolCall[];
  /** The turn is running. */
  isActive: boolean;
  /** The answer is being written below the timeline. */
  isAnswering: boolean;
}

export function TimelineContent({ items, toolCalls, isActive, isAnswering }: TimelineContentProps) {
  const callsById = useMemo(() => new Map(toolCalls.map((call) => [call.id, call])), [toolCalls]);
  return items.map((item) => {
    if (item.kind === "thinking") return <ThinkingRow key={item.id} part={item.part} isActive={isActive} />;
    if (item.kind === "text") return <MarkdownRenderer key={item.id} content={item.part.content} />;
    return (
      <ToolBatchRow
        key={item.id}
        parts={item.parts}
        toolCalls={callsById}
        isActive={isActive}
        isLatest={item === items.at(-1) && !isAnswering}
      />
    );
  });
}
