/*
 * Reduces a batch of tool calls to one line of text, an icon and the id of the running call. The
 * tree of calls is flattened once, and the calls that matter are picked out of the flat list. Text
 * and icon then each go through their own chain of conditions, where the first that holds wins.
 * Both chains read the same picked values, so a change to one of these can shift both.
 */
import { format, getI18n } from "../../shell/i18n/language.ts";
import {
  countFailedDescendants,
  delegateProgress,
  displayNameOf,
  flattenTimelineNodes,
  hasFailed,
  isDelegate,
  isPendingDelegation,
  isRunning,
  isWorking,
  type TimelineToolNode,
} from "./toolTree.ts";

/** What the one line above a batch of tool calls says. */
export interface BatchStatus {
  text: string;
  icon: "busy" | "thinking" | "failed" | "experts" | "tools";
  /** The call whose label is animated: the latest one that is running. */
  runningId: string | undefined;
}

interface BatchSituation {
  isActive: boolean;
  /** Nothing follows the batch in the turn so far. So while none of its calls is running, the model is thinking. */
  isLatest: boolean;
}

export function batchStatus(
  roots: readonly TimelineToolNode[],
  { isActive, isLatest }: BatchSituation,
): BatchStatus {
  const nodes = flattenTimelineNodes(roots);
  // Nodes come parents first, so with calls a and b both running the last match is b, and a
  // running child wins over its parent.
  const running = nodes.findLast(isRunning);
  const delegates = nodes.filter(isDelegate);
  const workingDelegate = delegates.find(isWorking);
  // Once the turn is over, a delegate without a report no longer counts as pending, and the line
  // falls through to an ended text.
  const pendingDelegate = isActive ? delegates.find(isPendingDelegation) : undefined;
  const isThinking = isActive && isLatest && !running;
  const failed = nodes.filter(hasFailed).length;

  const textOf = (): string => {
    const { taskBlock } = getI18n().chatExtras;
    if (isThinking) return taskBlock.thinking;
    if (workingDelegate) {
      return format(taskBlock.expertAnalyzingNamed, {
        name: displayNameOf(workingDelegate),
        details: delegateProgress(workingDelegate),
      });
    }
    if (pendingDelegate) {
      return format(taskBlock.expertDelegatedNamed, { name: displayNameOf(pendingDelegate) });
    }
    if (delegates.length > 1) return expertsText(delegates);
    if (running) return format(taskBlock.toolStatus.running, { name: displayNameOf(running) });
    const [only] = roots;
    if (only && roots.length === 1) return endedText(only);
    const template = failed > 0 ? taskBlock.stepsCompletedWithIssues : taskBlock.stepsCompleted;
    // `count` covers the top-level calls alone while `failed` covers the whole tree: three roots
    // with two failed calls below one of them give 3 and 2.
    return format(template, { count: roots.length, failed });
  };

  const iconOf = (): BatchStatus["icon"] => {
    if (running || pendingDelegate) return "busy";
    if (isThinking) return "thinking";
    if (failed > 0) return "failed";
    return delegates.length > 0 ? "experts" : "tools";
  };

  return { text: textOf(), icon: iconOf(), runningId: running?.part.id };
}

function expertsText(delegates: readonly TimelineToolNode[]): string {
  const { expertsCompletedWithIssues, expertsCompleted } = getI18n().chatExtras.taskBlock;
  // An expert counts once however many calls below it failed, so this number cannot exceed the
  // total.
  const failed = delegates.filter((node) => hasFailed(node) || countFailedDescendants(node) > 0).length;
  return failed > 0
    ? format(expertsCompletedWithIssues, { total: delegates.length, failed })
    : format(expertsCompleted, { count: delegates.length });
}

function endedText(node: TimelineToolNode): string {
  const { toolStatus } = getI18n().chatExtras.taskBlock;
  const [failedText, doneText] = isDelegate(node)
    ? [toolStatus.delegateError, toolStatus.delegateDone]
    : [toolStatus.error, toolStatus.done];
  return format(hasFailed(node) ? failedText : doneText, { name: displayNameOf(node) });
}
