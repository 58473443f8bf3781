import { isEvidenceCategory } from "../../../shared/knowledge/records.ts";
import { distinct } from "../common/text.ts";
import { searchableText, stemOf, tokenize } from "../vault/WikiSearchIndex.ts";
import type { WikiVault } from "../vault/WikiVault.ts";

const MOST_PAGES = 3;

/** A figure, which is what has changed, and a run of Chinese characters that follows in pairs. */
const NEW_OR_REPEATED = /^(?:[\d.]+|[\u3400-\u9fff]{3,})$/;

/** The pages that may say otherwise than a statement: they hold at least half of its words. */
export async function pagesOn(vault: WikiVault, statement: string): Promise<string[]> {
  const words = distinct(tokenize(statement).map(stemOf)).filter((word) => !NEW_OR_REPEATED.test(word));
  if (words.length === 0) return [];
  const hits = await vault.query(statement, MOST_PAGES);
  const pages = await Promise.all(hits.map(({ path }) => vault.searchedPage(path)));
  return pages.flatMap((page) => {
    if (!page || isEvidenceCategory(page.type.replace(".", ""))) return [];
    const text = searchableText(page).toLowerCase();
    return words.filter((word) => text.includes(word)).length * 2 >= words.length ? page.path : [];
  });
}
