import { lintKnowledge, listKnowledge, readKnowledgeDocument } from "../../../shared/api/knowledge.ts";
import { surveyPageLinks } from "../../../shared/knowledge/pageLinks.ts";
import type { KnowledgeLintReport } from "../../../shared/knowledge/records.ts";
import { ApiError, callRoute } from "../../shell/api/localApi.ts";
import { listedPages } from "../listing.ts";

const NAMES_SOURCE = /^>\s*(来源|Source)[:：]|^sources?:\s*\S/im;

export async function loadLintReport(): Promise<KnowledgeLintReport> {
  try {
    return await callRoute(lintKnowledge, {});
  } catch (error) {
    if (error instanceof ApiError && error.code === "NOT_FOUND") return lintKnowledgeWithLegacyEndpoints();
    throw error;
  }
}

/**
 * Does the health check here if the host is too old to have one. Finds only Markdown links, and is slow because it
 * reads the pages one after another.
 */
async function lintKnowledgeWithLegacyEndpoints(): Promise<KnowledgeLintReport> {
  const listing = await callRoute(listKnowledge, {});
  const pages: { path: string; content: string }[] = [];
  for (const { path } of listedPages(listing)) {
    pages.push({ path, content: (await callRoute(readKnowledgeDocument, { path })).content ?? "" });
  }
  return {
    generatedAt: new Date().toISOString(),
    pageCount: pages.length,
    ...surveyPageLinks(pages),
    pagesWithoutSources: pages.filter(({ content }) => !NAMES_SOURCE.test(content)).map(({ path }) => path),
    pendingPaths: listing.pendingPaths ?? [],
    indexIssues: [],
  };
}
