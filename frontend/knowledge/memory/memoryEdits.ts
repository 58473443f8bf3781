import {
  MEMORY_CHANGED_MEANWHILE,
  readMemoryDocument,
  saveMemoryDocument,
} from "../../../shared/api/memory.ts";
import type { MemoryCategory, MemoryDocument, MemoryEntry } from "../../../shared/memory.ts";
import { ApiError, callRoute } from "../../shell/api/localApi.ts";

const ATTEMPTS = 3;

export interface DocumentChoice {
  category: MemoryCategory;
  workspacePath: string | undefined;
}

/** `index` is the entry's position in the document as it was loaded, not in the sorted list on the screen. */
export type MemoryEditIntent =
  | { kind: "append"; content: string }
  | { kind: "edit"; index: number; content: string }
  | { kind: "delete"; index: number };

/**
 * Makes the edit in the current document, which the agent may have changed since it was loaded. Resolves with undefined
 * if the entry is gone, or if the document keeps changing.
 */
export async function saveIntent(
  choice: DocumentChoice,
  loaded: MemoryEntry[],
  intent: MemoryEditIntent,
): Promise<MemoryDocument | undefined> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const fresh = (await callRoute(readMemoryDocument, choice)).entries;
    const entries = reconcileIntent(loaded, fresh, intent);
    if (!entries) return undefined;
    try {
      const basedOn = fresh.map(({ content }) => content);
      return await callRoute(saveMemoryDocument, { ...choice, entries, basedOn });
    } catch (error) {
      if (!(error instanceof ApiError && error.code === MEMORY_CHANGED_MEANWHILE)) throw error;
    }
  }
  return undefined;
}

/** Makes the edit in `fresh`. If the document has changed since it was loaded, finds the entry by its content. */
export function reconcileIntent(
  loaded: MemoryEntry[],
  fresh: MemoryEntry[],
  intent: MemoryEditIntent,
): MemoryEntry[] | undefined {
  if (intent.kind === "append") return [...fresh, { content: intent.content }];
  const isUnchanged =
    fresh.length === loaded.length && fresh.every(({ content }, index) => content === loaded[index]?.content);
  const index = isUnchanged
    ? intent.index
    : fresh.findIndex(({ content }) => content === loaded[intent.index]?.content);
  const entry = fresh[index];
  if (!entry) return undefined;
  return intent.kind === "delete"
    ? fresh.toSpliced(index, 1)
    : fresh.with(index, { ...entry, content: intent.content });
}

/**
 * Sorts the newest entries to the top and gives each its position in the file. Of two entries from one day, the one
 * further down in the file is the newer.
 */
export function sortDocumentEntries(entries: MemoryEntry[]): { entry: MemoryEntry; index: number }[] {
  const timeOf = ({ last, created }: MemoryEntry) =>
    Date.parse(last || created || "") || Number.MIN_SAFE_INTEGER;
  return entries
    .map((entry, index) => ({ entry, index }))
    .sort((a, b) => timeOf(b.entry) - timeOf(a.entry) || b.index - a.index);
}
