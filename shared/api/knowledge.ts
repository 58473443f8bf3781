import type {
  KnowledgeDeleteResult,
  KnowledgeDocumentPreview,
  KnowledgeGraph,
  KnowledgeImportResult,
  KnowledgeLintReport,
  KnowledgeSearchHit,
  KnowledgeTreeListing,
  SentFile,
} from "../knowledge/records.ts";
import type {
  WikiCapture,
  WikiCaptureInput,
  WikiDoctorReport,
  WikiMigrationPlan,
  WikiMigrationResult,
  WikiPage,
  WikiSearchHit,
  WikiVaultStatus,
} from "../knowledge/wiki.ts";
import { type Done, type Nothing, route } from "./route.ts";

interface PathInput {
  path: string;
}

interface QueryInput {
  query: string;
  maxResults?: number;
}

export const listKnowledge = route<Nothing, KnowledgeTreeListing>("GET", "/knowledge/list");
export const readKnowledgeDocument = route<PathInput, KnowledgeDocumentPreview>("GET", "/knowledge/read");
export const readKnowledgeGraph = route<Nothing, KnowledgeGraph>("GET", "/knowledge/graph");
export const lintKnowledge = route<Nothing, KnowledgeLintReport>("GET", "/knowledge/lint");
export const createKnowledgeCategory = route<PathInput, Done>("POST", "/knowledge/categories");
export const createKnowledgeDocument = route<PathInput & { content?: string }, PathInput>(
  "POST",
  "/knowledge/documents",
);
export const saveKnowledgeDocument = route<PathInput & { content: string }, Done>(
  "PUT",
  "/knowledge/documents",
);
export const deleteKnowledgeDocuments = route<{ paths: string[] }, KnowledgeDeleteResult>(
  "DELETE",
  "/knowledge/documents",
);
export const importKnowledgeFiles = route<{ category?: string; files: SentFile[] }, KnowledgeImportResult>(
  "POST",
  "/knowledge/import",
);
export const markKnowledgeProcessed = route<{ paths: string[] }, Done>("POST", "/knowledge/processed");
export const searchKnowledge = route<QueryInput, KnowledgeSearchHit[]>("POST", "/knowledge/search");

export const readWikiStatus = route<Nothing, WikiVaultStatus>("GET", "/wiki/status");
export const scaffoldWiki = route<{ categories?: string[] }, WikiVaultStatus>("POST", "/wiki/scaffold");
export const queryWiki = route<QueryInput, WikiSearchHit[]>("POST", "/wiki/query");
/** `path` is the page's path or its title. */
export const readWikiPage = route<PathInput, WikiPage>("GET", "/wiki/read");
export const postWikiCapture = route<WikiCaptureInput, WikiCapture>("POST", "/wiki/captures");
export const runWikiDoctor = route<Nothing, WikiDoctorReport>("GET", "/wiki/doctor");
/** Only shows the plan, unless `apply` is true. */
export const migrateWiki = route<{ apply?: boolean }, WikiMigrationPlan | WikiMigrationResult>(
  "POST",
  "/wiki/migrate",
);
