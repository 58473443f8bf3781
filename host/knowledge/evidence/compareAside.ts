import { answerAside } from "../../../runtime/aside/runAside.ts";
import { readText } from "../common/files.ts";
import { splitFrontmatter } from "../vault/pageFormat.ts";
import type { EvidenceCandidate } from "./candidates.ts";
import { readSourceText } from "./readSourceText.ts";
import { findSuspects, type SourceText } from "./SourceText.ts";

/** The path of a page's file, and the paths of the files that the page cites. */
export interface Comparison {
  page: string;
  sources: string[];
}

answerAside(async (comparisons: Comparison[], goesOn): Promise<EvidenceCandidate[][]> => {
  const known = new Map<string, SourceText | undefined>();
  const results: EvidenceCandidate[][] = [];
  for (const { page, sources } of comparisons) {
    const texts: SourceText[] = [];
    for (const source of sources) {
      if (!known.has(source)) known.set(source, await readSourceText(source));
      const text = known.get(source);
      if (text) texts.push(text);
    }
    // The page may have been renamed since the check began, and then counts as empty.
    const raw = await readText(page).catch(() => "");
    results.push(findSuspects(splitFrontmatter(raw)?.body ?? raw, texts));
    goesOn();
  }
  return results;
});
