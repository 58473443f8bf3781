import { memo } from "react";
import type { ChatToolCall, TimelineToolPart } from "../../../shared/conversation.ts";
import { holdsSameItems } from "../group/useStableList.ts";
import { batchStatus } from "./batchStatus.ts";
import { DisclosureRow } from "./DisclosureRow.tsx";
import { TimelineIcon } from "./TimelineIcon.tsx";
import { ToolNodeRow, ToolNodeRows } from "./ToolNodeRow.tsx";
import { buildTimelineToolTree, isDelegate } from "./toolTree.ts";

interface ToolBatchRowProps {
  parts: readonly TimelineToolPart[];
  toolCalls: ReadonlyMap<string, ChatToolCall>;
  /** The turn is running. */
  isActive: boolean;
  /** Nothing follows this batch in the turn so far. */
  isLatest: boolean;
}

/** Tool calls that followed each other, as one line that the user can open. A single call is shown by itself. */
export const ToolBatchRow = memo(function ToolBatchRow({
  parts,
  toolCalls,
  isActive,
  isLatest,
}: ToolBatchRowProps) {
  const roots = buildTimelineToolTree(
    parts.map((part) => ({ part, toolCall: toolCalls.get(part.toolCallId) })),
  );
  const { text, icon, runningId } = batchStatus(roots, { isActive, isLatest });
  const [only] = roots;
  if (only && parts.length === 1 && icon !== "thinking" && !isDelegate(only)) {
    return <ToolNodeRow node={only} runningId={runningId} isActive={isActive} />;
  }
  return (
    <DisclosureRow
      icon={<TimelineIcon name={icon} />}
      failed={icon === "failed"}
      details={() => <ToolNodeRows nodes={roots} runningId={runningId} isActive={isActive} />}
    >
      <span className={icon === "busy" || icon === "thinking" ? "shimmer" : undefined}>{text}</span>
    </DisclosureRow>
  );
}, showsTheSame);

/** Spares React the drawing of unchanged rows: a turn can have hundreds of batches, and only the latest one changes. */
function showsTheSame(previous: ToolBatchRowProps, next: ToolBatchRowProps): boolean {
  const callsOf = ({ parts, toolCalls }: ToolBatchRowProps) =>
    parts.map(({ toolCallId }) => toolCalls.get(toolCallId));
  return (
    previous.isActive === next.isActive &&
    previous.isLatest === next.isLatest &&
    holdsSameItems(previous.parts, next.parts) &&
    holdsSameItems(callsOf(previous), callsOf(next))
  );
}
