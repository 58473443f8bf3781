import type { FailureReport } from "../failures/Failure.ts";

// The knowledge base as its page shows it. Paths begin at the knowledge root and have "/" on every system.

export interface KnowledgeFileEntry {
  name: string;
  title: string;
  size: number;
}

export interface KnowledgeFolderEntry {
  dir: string;
  files: KnowledgeFileEntry[];
  children: KnowledgeFolderEntry[];
}

export interface KnowledgeTreeListing {
  rootPath: string;
  rootFiles: KnowledgeFileEntry[];
  tree: KnowledgeFolderEntry[];
  stats: { pages: number; size: number };
  /** Material that the agent has yet to work into pages. */
  pendingPaths: string[];
}

export interface KnowledgeDocumentPreview {
  path: string;
  title: string;
  content: string;
  truncated: boolean;
  size: number;
}

export interface KnowledgeGraph {
  nodes: { id: string; label: string; category: string }[];
  /** One link for each pair of pages, whichever of them links to the other. */
  links: { source: string; target: string }[];
}

export interface KnowledgeEvidenceSummary {
  /** How many figures, dates and quotations are in none of their page's sources. */
  suspectCount: number;
  errorCount: number;
  /** Pages that cite a file which is not there. */
  unresolvedPages: string[];
  unverifiableSourceCount: number;
}

export interface KnowledgeLintReport {
  generatedAt: string;
  pageCount: number;
  linkCount: number;
  orphanPages: string[];
  brokenLinks: { page: string; target: string }[];
  pagesWithoutSources: string[];
  pendingPaths: string[];
  /** The names of the documents in `pendingPaths`, as the user knows them. */
  pendingNames?: string[];
  indexIssues: string[];
  /** The problems in `indexIssues` once more, with the codes by which the page shows them in the user's language. */
  indexProblems?: ({ page: string } & FailureReport)[];
  evidence?: KnowledgeEvidenceSummary;
}

export interface KnowledgeSearchHit {
  path: string;
  title: string;
  summary: string;
  snippet: string;
  /** When the page was last changed. Of two price lists, the newer one counts. */
  updated: string;
  score: number;
  sources: string[];
}

export interface KnowledgeDeleteResult {
  deleted: number;
  failed: { path: string; message: string }[];
}

export interface SentFile {
  filename: string;
  base64: string;
}

export interface KnowledgeImportResult {
  imported: { path: string; title: string }[];
  duplicates: { filename: string; existingPath: string }[];
  failed: { filename: string; message: string }[];
}

export const ROOT_INDEX = "index.md";
export const ACTIVITY_LOG = "log.md";
export const SCHEMA = "schema.md";
export const CATEGORY_INDEX = "_index.md";

/** The name of the file with a document's extracted text. It lies beside the document. */
export const EXTRACT_NAME = "content.md";

/** Each page in this category stands for one document. Nobody writes these pages by hand. */
export const SOURCE_CATEGORY = "sources";

/** Whether a category holds source material instead of pages that the user or the agent has written. */
export function isEvidenceCategory(type: string): boolean {
  return /^(raw|sources?)$/i.test(type.trim());
}

/**
 * Whether a listing shows this file although it is no page. Without its index, a category that has no pages yet would
 * not appear.
 */
export function isListedSystemFile(path: string): boolean {
  return /^(index|log)\.md$|(^|\/)_index\.md$/i.test(path);
}
