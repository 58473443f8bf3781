import type { ChatToolCall, TimelineToolPart } from "../../../shared/conversation.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";
import { toolInlineLabel } from "../tools/toolLabels.ts";
import { toolDoing } from "../tools/toolNames.ts";

/** A tool call. Its children are the calls of the run that it launched. */
export interface TimelineToolNode {
  part: TimelineToolPart;
  /** Missing when the message has no record of the call. */
  toolCall: ChatToolCall | undefined;
  children: TimelineToolNode[];
}

export function buildTimelineToolTree(
  calls: readonly Pick<TimelineToolNode, "part" | "toolCall">[],
): TimelineToolNode[] {
  const nodes = calls.map((call): TimelineToolNode => ({ ...call, children: [] }));
  const byCallId = new Map(nodes.map((node) => [node.toolCall?.id ?? node.part.toolCallId, node]));
  return nodes.filter((node) => {
    const parent = byCallId.get((node.part.parentToolCallId || node.toolCall?.parentCallId) ?? "");
    if (!parent || parent === node) return true;
    parent.children.push(node);
    return false;
  });
}

/** Every node, each before its children. */
export function flattenTimelineNodes(nodes: readonly TimelineToolNode[]): TimelineToolNode[] {
  return nodes.flatMap((node) => [node, ...flattenTimelineNodes(node.children)]);
}

const descendantsOf = (node: TimelineToolNode) => flattenTimelineNodes(node.children);
export const isRunning = ({ toolCall }: TimelineToolNode) => toolCall?.isExecuting ?? false;
export const hasFailed = ({ toolCall }: TimelineToolNode) => toolCall?.isError ?? false;

/** Whether the call handed work to another agent. */
export function isDelegate({ part, toolCall }: TimelineToolNode): boolean {
  return part.type === "delegate" || (toolCall !== undefined && isDelegateCall(toolCall));
}

export function isDelegateCall({ kind, name }: ChatToolCall): boolean {
  return kind === "delegate" || /^tavo_(delegate|expert)_/i.test(name);
}

export function countToolDescendants(node: TimelineToolNode): number {
  return descendantsOf(node).filter((inner) => !isDelegate(inner)).length;
}

export function countFailedDescendants(node: TimelineToolNode): number {
  return descendantsOf(node).filter(hasFailed).length;
}

function findRunningDescendant(node: TimelineToolNode): TimelineToolNode | undefined {
  return descendantsOf(node).find(isRunning);
}

export function isWorking(node: TimelineToolNode): boolean {
  return isRunning(node) || findRunningDescendant(node) !== undefined;
}

/** Whether the call has handed work to an agent in the background that has not reported anything yet. */
export function isPendingDelegation(node: TimelineToolNode): boolean {
  const { toolCall, children } = node;
  return (
    isDelegate(node) &&
    !isRunning(node) &&
    !hasFailed(node) &&
    children.length === 0 &&
    toolCall?.input.async !== false
  );
}

export function displayNameOf(node: TimelineToolNode): string {
  const { part, toolCall } = node;
  if (!isDelegate(node)) return toolDoing(toolCall?.name || part.stepId, toolCall?.input);
  const { agent, agent_name, agentName } = toolCall?.input ?? {};
  const named = part.agentName ?? toolCall?.agentName ?? agent ?? agent_name ?? agentName;
  return typeof named === "string" && named ? named : getI18n().chatExtras.expert.badge;
}

/** How many tools a working agent has used, and which one it is using now. */
export function delegateProgress(node: TimelineToolNode): string {
  const { toolsUsedSuffix, inlineSuffix } = getI18n().chatExtras.taskBlock;
  const count = countToolDescendants(node);
  const running = findRunningDescendant(node);
  const label =
    running && !isDelegate(running)
      ? toolInlineLabel(running.toolCall?.name || running.part.stepId, running.toolCall?.input, "running")
      : "";
  return (count > 0 ? format(toolsUsedSuffix, { count }) : "") + (label && format(inlineSuffix, { label }));
}
