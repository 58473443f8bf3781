/*
 * Draws the tree of a turn's tool calls. ToolNodeRow and ToolNodeRows call each other to descend:
 * children of a plain call always stand below it, while those of a delegation are hidden in its
 * row until it is opened. The same runningId and isActive are handed down unchanged, so that rows
 * at any depth agree on which label is animated.
 */
import { format, useI18n } from "../../shell/i18n/language.ts";
import { toolInlineLabel } from "../tools/toolLabels.ts";
import { DisclosureRow } from "./DisclosureRow.tsx";
import { TimelineIcon } from "./TimelineIcon.tsx";
import { hasDetails, ToolCallDetails } from "./ToolCallDetails.tsx";
import {
  countFailedDescendants,
  countToolDescendants,
  delegateProgress,
  displayNameOf,
  hasFailed,
  isDelegate,
  isPendingDelegation,
  isRunning,
  isWorking,
  type TimelineToolNode,
} from "./toolTree.ts";

interface ToolNodeRowProps {
  node: TimelineToolNode;
  /** The call whose label is animated: the latest one that is running. */
  runningId: string | undefined;
  /** The turn is running. */
  isActive: boolean;
}

/** A tool call. If it has launched a run of its own, the calls of that run stand below it. */
export function ToolNodeRow(properties: ToolNodeRowProps) {
  const { node } = properties;
  // A delegation draws its children itself, inside its details. Going on to the code below would
  // show them twice.
  if (isDelegate(node)) return <ExpertRow {...properties} />;
  return (
    <>
      <ToolRow {...properties} />
      {node.children.length > 0 && (
        <div className="timeline-details">
          <ToolNodeRows {...properties} nodes={node.children} />
        </div>
      )}
    </>
  );
}

export function ToolNodeRows({
  nodes,
  runningId,
  isActive,
}: Omit<ToolNodeRowProps, "node"> & { nodes: readonly TimelineToolNode[] }) {
  return nodes.map((node) => (
    <ToolNodeRow key={node.part.id} node={node} runningId={runningId} isActive={isActive} />
  ));
}

function ToolRow({ node, runningId }: ToolNodeRowProps) {
  const { part, toolCall } = node;
  // Running is tested first, so a call in progress is not drawn as failed.
  const status = isRunning(node) ? "running" : hasFailed(node) ? "error" : "done";
  const icon = { running: "busy", error: "failed", done: "done" } as const;
  // The step's id stands in for the name while the call is not known, and "tool" if that is empty
  // too.
  const label = toolInlineLabel(toolCall?.name || part.stepId || "tool", toolCall?.input, status);
  return (
    <DisclosureRow
      icon={<TimelineIcon name={icon[status]} />}
      failed={status === "error"}
      details={toolCall && hasDetails(toolCall) ? () => <ToolCallDetails call={toolCall} /> : undefined}
    >
      <span className={status === "running" && part.id === runningId ? "shimmer" : undefined}>{label}</span>
    </DisclosureRow>
  );
}

/** A call that has delegated work to another agent, with the number of tools which that agent has called. */
function ExpertRow({ node, runningId, isActive }: ToolNodeRowProps) {
  const { t } = useI18n();
  const { taskBlock } = t.chatExtras;
  const working = isWorking(node);
  // Only a running turn can still be awaiting a delegation. Once it has ended, the row stops
  // spinning.
  const awaiting = isActive && isPendingDelegation(node);
  const failedTools = countFailedDescendants(node);
  // A failure below marks the delegation too, even if the delegating call itself succeeded.
  const failed = hasFailed(node) || failedTools > 0;

  // The order matters: work in progress hides failures until it ends. With 5 calls below, 1 of
  // them failed, the finished row names both numbers; if only the delegation itself failed, there
  // is no count of failures.
  const summary = () => {
    if (working) return format(taskBlock.expertAnalyzing, { details: delegateProgress(node) });
    if (awaiting) return taskBlock.expertDelegated;
    const count = countToolDescendants(node);
    const called = count > 0 ? format(taskBlock.toolsCalledSuffix, { count }) : "";
    if (!failed) return format(taskBlock.expertCompleted, { details: called });
    const failures = failedTools > 0 ? format(taskBlock.failedSuffix, { count: failedTools }) : "";
    return format(taskBlock.expertCompletedWithIssues, { details: called + failures });
  };

  // Always handed to the row, so a delegation can be opened even without calls below it. It then
  // shows its result, or a note that there are no details.
  const details = () => {
    if (node.children.length > 0) {
      return <ToolNodeRows nodes={node.children} runningId={runningId} isActive={isActive} />;
    }
    return node.toolCall?.result ? <ToolCallDetails call={node.toolCall} /> : taskBlock.noToolDetails;
  };

  // Keeps the warning colour and icon away while tools may fail and the agent still carries on.
  const isBusy = working || awaiting;
  return (
    <DisclosureRow
      icon={<TimelineIcon name={isBusy ? "busy" : failed ? "failed" : "experts"} />}
      failed={failed && !isBusy}
      details={details}
    >
      <span className={isBusy ? "shimmer" : undefined}>{displayNameOf(node)}</span>
      <span className="text-muted"> · {summary()}</span>
    </DisclosureRow>
  );
}
