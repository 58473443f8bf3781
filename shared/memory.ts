export const MEMORY_CATEGORIES = ["user", "global", "project"] as const;

/** Whom a document is about: the user, the assistant's work in general, or one project. */
export type MemoryCategory = (typeof MEMORY_CATEGORIES)[number];

export const LESSON_CATEGORIES = ["correction", "tool-quirk", "convention", "insight"] as const;

export type LessonCategory = (typeof LESSON_CATEGORIES)[number];

export interface MemoryEntry {
  /** Markdown, never empty. */
  content: string;
  /** The day on which the entry was created, as YYYY-MM-DD. */
  created?: string;
  /** The day on which the content last changed. */
  last?: string;
  /** Further values from the HTML comment in which the entry keeps its dates. They are stored again unchanged. */
  meta?: string;
}

export interface MemoryDocument {
  category: MemoryCategory;
  /** Null for the project document of a workspace that is no project. */
  path: string | null;
  /** The document's entries, in the order of the file. */
  entries: MemoryEntry[];
}

export interface LearningRecord {
  /** Valid only until the lesson is changed or moved. */
  id: string;
  category: LessonCategory | "other";
  content: string;
  createdAt?: string;
  updatedAt?: string;
}

export interface LearningStatus {
  reviewEnabled: boolean;
  nudgeInterval: number;
  correctionDetection: boolean;
}
