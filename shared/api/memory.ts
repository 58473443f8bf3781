import type {
  LearningRecord,
  LearningStatus,
  MemoryCategory,
  MemoryDocument,
  MemoryEntry,
} from "../memory.ts";
import { route } from "./route.ts";

interface DocumentChoice {
  category: MemoryCategory;
  workspacePath?: string;
}

interface PageChoice {
  page?: number;
  pageSize?: number;
}

export interface ListPage<Item> {
  page: number;
  pageSize: number;
  total: number;
  list: Item[];
}

export interface MemoryFileSummary {
  filename: string;
  type: "global";
  scope: "global";
  size: number;
  /** Local time, YYYY/MM/DD HH:mm. */
  updatedAt: string;
  deletable: false;
}

export type LearningRecordPage = ListPage<LearningRecord> & { status: LearningStatus };

export const readMemoryDocument = route<DocumentChoice, MemoryDocument>("GET", "/memory/document");

/**
 * The error code of a save whose `basedOn` no longer matches the document. Nothing was written: read the document again
 * and repeat the edit.
 */
export const MEMORY_CHANGED_MEANWHILE = "MEMORY_CHANGED";

/**
 * Replaces the whole document. `basedOn` holds the entries that the caller has read. With it, entries that were added
 * since are kept, and the save is refused if one that he has read was changed.
 */
export const saveMemoryDocument = route<
  DocumentChoice & { entries: MemoryEntry[]; basedOn?: string[] },
  MemoryDocument
>("POST", "/memory/document");

export const listMemoryFiles = route<PageChoice, ListPage<MemoryFileSummary>>("GET", "/memory/files");

export const readMemoryFile = route<{ filename: string }, { filename: string; content: string }>(
  "GET",
  "/memory/content",
);

/** Always refused, since memory files can't be deleted. Kept for programs that start the host and call its API. */
export const removeMemoryFile = route<{ filename: string }, { removed: true }>(
  "DELETE",
  "/memory/content",
  "query",
);

export const listLessons = route<PageChoice, LearningRecordPage>("GET", "/memory/learning");

export const removeLesson = route<{ id: string }, { removed: true }>("DELETE", "/memory/learning", "query");
