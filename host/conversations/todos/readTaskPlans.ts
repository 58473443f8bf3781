import { isRecord } from "../../../shared/isRecord.ts";
import { numberIn, recordOf, textOf } from "../../../shared/looseValues.ts";
import type { TodoItem, TodoSnapshot } from "../../../shared/todos.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";
import { activeFormOf, isComplete, newTodoId } from "./TodoSnapshotPolicy.ts";

/** Reads the todo lists of earlier versions, which were called task plans. The keys are conversation ids. */
export async function readTaskPlans(path: string): Promise<Map<string, TodoSnapshot>> {
  const document = await readJsonFile(path);
  const plans = recordOf(recordOf(document).records);
  const snapshots = Object.entries(plans).flatMap(([key, plan]) => {
    const snapshot = isRecord(plan) && snapshotOf(key, plan);
    return snapshot ? [[snapshot.conversationId, snapshot] as const] : [];
  });
  // If two plans name the same conversation, the later one wins.
  return new Map(snapshots);
}

function snapshotOf(key: string, plan: Record<string, unknown>): TodoSnapshot | undefined {
  // Times fall back from step to plan to now: a plan with only `updatedAt` 5 is also created at 5,
  // and so are its steps without times.
  const updatedAt = numberIn(plan.updatedAt) ?? Date.now();
  const createdAt = numberIn(plan.createdAt) ?? updatedAt;
  const steps = Array.isArray(plan.steps) ? plan.steps : [];
  const items = steps.flatMap((step) => itemOf(step, { createdAt, updatedAt }) ?? []);
  if (items.length === 0) return undefined;
  return {
    conversationId: textOf(plan.conversationId) || key,
    revision: 1,
    items,
    ...(textOf(plan.explanation) !== "" && { explanation: textOf(plan.explanation) }),
    createdAt,
    updatedAt,
    ...(isComplete(items) && { completedAt: updatedAt }),
  };
}

function itemOf(
  step: unknown,
  { createdAt, updatedAt }: { createdAt: number; updatedAt: number },
): TodoItem | undefined {
  if (!isRecord(step)) return undefined;
  const content = textOf(step.step).trim();
  if (content === "") return undefined;
  const item = {
    id: textOf(step.id) || newTodoId(),
    content,
    createdAt: numberIn(step.createdAt) ?? createdAt,
    updatedAt: numberIn(step.updatedAt) ?? updatedAt,
  };
  if (step.status === "pending" || step.status === "completed") return { ...item, status: step.status };
  // A step with an unknown status is left out; if no step remains, the plan gives no list.
  if (step.status !== "in_progress") return undefined;
  return { ...item, status: step.status, activeForm: activeFormOf(content) };
}
