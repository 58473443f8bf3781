import type { FailureValues } from "../failures/Failure.ts";

export const PAGE_STATUSES = ["seed", "developing", "mature", "evergreen"] as const;
export type PageStatus = (typeof PAGE_STATUSES)[number];

export interface WikiPage {
  /** The page's path from the root of the knowledge base, with "/" on every system. */
  path: string;
  title: string;
  /** The page's category, which is also its folder. */
  type: string;
  status: PageStatus;
  summary: string;
  created: string;
  updated: string;
  tags: string[];
  /** Where the content comes from: paths of source files below ".raw/", web addresses, or "conversation". */
  sources: string[];
  related: string[];
  content: string;
  frontmatter: Record<string, unknown>;
}

export interface WikiSearchHit {
  path: string;
  title: string;
  type: string;
  summary: string;
  updated: string;
  score: number;
  snippets: string[];
  /** Titles of the pages that link here. */
  inbound: string[];
  outbound: string[];
}

export const CAPTURE_KINDS = ["chat-only", "chat-attached", "raw-direct"] as const;
export const CAPTURE_ACTIONS = ["create", "update", "augment"] as const;

/**
 * A note that something is worth keeping, for the agent to work into the wiki's pages. The queue checks `captureKind`
 * and `suggestedAction`.
 */
export interface WikiCaptureInput {
  title: string;
  body: string;
  captureKind: string;
  /** Where the content comes from: "conversation" or the absolute path of a file. */
  evidence: string;
  suggestedAction?: string;
  suggestedPages?: string[];
  attachments?: string[];
}

export interface WikiCapture extends WikiCaptureInput {
  id: string;
  suggestedPages: string[];
  attachments: string[];
  capturedAt: string;
  /** How often the agent has failed to work this note into the wiki's pages. */
  attempts: number;
  lastError?: string;
  claimedAt?: string;
  origin?: string;
}

export interface WikiQueueStatus {
  queued: number;
  processing: number;
  failed: number;
  archived: number;
}

export interface WikiVaultStatus {
  root: string;
  pages: number;
  categories: number;
  queue: WikiQueueStatus;
}

export interface WikiLintIssue {
  check: "frontmatter" | "source" | "index" | "dead-link" | "orphan" | "queue";
  severity: "error" | "warning";
  page: string;
  detail: string;
  suggestion: string;
  /** The failure's code. With it and `values`, the page says in the user's language what `detail` says in Chinese. */
  code?: string;
  values?: FailureValues;
  /** The title that a dead link names. */
  target?: string;
}

export interface WikiLintReport {
  generatedAt: string;
  pagesScanned: number;
  issues: WikiLintIssue[];
  queue: WikiQueueStatus;
}

export interface WikiMigrationPlan {
  legacyPages: string[];
  pendingPaths: string[];
  alreadyMigrated: boolean;
  pendingJsonCorrupt?: string;
}

export interface WikiMigrationResult extends WikiMigrationPlan {
  migratedPages: string[];
  queuedCaptures: string[];
  skippedPages: { path: string; reason: string }[];
  complete: boolean;
}

export interface WikiDoctorReport extends WikiLintReport {
  /** Ids of captures that somebody had begun to work on and never finished. They are back in the queue. */
  recovered: string[];
  migration: Pick<WikiMigrationResult, "complete" | "skippedPages"> | null;
}
