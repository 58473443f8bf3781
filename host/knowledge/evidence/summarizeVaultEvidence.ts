import type { KnowledgeEvidenceSummary } from "../../../shared/knowledge/records.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { localSourcePath, sourceFile } from "../vault/lintVault.ts";
import type { WikiLayout } from "../vault/WikiLayout.ts";
import { findSuspects } from "./candidates.ts";
import { readSourceBody } from "./readSourceBody.ts";

/** Looks for the figures, dates and quotations of every page in the raw files that its front matter names. */
export async function summarizeVaultEvidence(
  layout: WikiLayout,
  pages: readonly WikiPage[],
): Promise<KnowledgeEvidenceSummary> {
  const summary = { suspectCount: 0, errorCount: 0, unverifiableSourceCount: 0 };
  const unresolvedPages = new Set<string>();
  // One catalogue may be the source of hundreds of pages.
  const knownBodies = new Map<string, string | undefined>();
  for (const { path, sources, content } of pages) {
    const bodies: string[] = [];
    for (const localPath of sources.map(localSourcePath)) {
      if (localPath === undefined) {
        summary.unverifiableSourceCount++;
        continue;
      }
      if (!knownBodies.has(localPath)) {
        const file = sourceFile(layout, localPath);
        knownBodies.set(localPath, file && (await readSourceBody(file)));
      }
      const body = knownBodies.get(localPath);
      if (body !== undefined) bodies.push(body);
      else {
        summary.errorCount++;
        unresolvedPages.add(path);
      }
    }
    summary.suspectCount += findSuspects(content, bodies).length;
  }
  return { ...summary, unresolvedPages: [...unresolvedPages] };
}
