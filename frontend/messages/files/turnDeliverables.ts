import type { ChatToolCall } from "../../../shared/conversation.ts";
import { isUserFacingDeliverablePath, normalizeFileEffects } from "../../../shared/fileEffects.ts";
import type { FileEffect } from "../../../shared/run.ts";

export type Deliverable = Pick<FileEffect, "path" | "description">;

/** Every file that the tool calls wrote, once each, in the order in which the calls ended. */
export function writtenFiles(calls: readonly ChatToolCall[]): Deliverable[] {
  const byFile = new Map<string, Deliverable>();
  const ended = calls
    .filter((call) => !call.isExecuting && !call.isError && call.fileEffects)
    .toSorted((a, b) => settledAt(a) - settledAt(b) || 0);
  for (const effect of ended.flatMap((call) => normalizeFileEffects(call.fileEffects))) {
    const { path } = effect;
    const key = path.toLowerCase();
    const known = byFile.get(key);
    const description = known?.description ?? (effect.description?.trim() || undefined);
    byFile.set(key, { path: known?.path ?? path, description });
  }
  return [...byFile.values()];
}

function settledAt({ endTime, startTime }: ChatToolCall): number {
  return endTime ?? startTime ?? Number.POSITIVE_INFINITY;
}

/** The files that the user is shown: documents, or all files of a turn that has made no documents. */
export function turnDeliverables(files: Deliverable[]): Deliverable[] {
  const documents = files.filter(({ path }) => isUserFacingDeliverablePath(path));
  return documents.length > 0 ? documents : files;
}
