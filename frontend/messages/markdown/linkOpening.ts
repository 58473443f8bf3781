import { withWikiLinks } from "../../../shared/knowledge/pageLinks.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { contributionsTo } from "../../shell/features/places.ts";
import type { FileScope } from "../chatScope.ts";
import { openFile } from "../files/openFile.ts";

const DOCUMENT_PATTERN = /\.md(#.*)?$/i;
const ELSEWHERE_PATTERN = /^([a-z]+:|~|[/\\])/i;
const KNOWLEDGE_PATTERN = /([/\\]|%5C)knowledge([/\\]|%5C)/i;

/** An answer may name a page of the knowledge base as the pages do each other. What begins otherwise is code. */
export function withPageLinks(answer: string): string {
  return withWikiLinks(answer, "", {
    get: (title) => (/^[\p{L}\d].*\p{L}|^\p{L}/u.test(title) ? `knowledge/${title}.md` : undefined),
  });
}

/** Whether a target can be opened here. A model that gives a whole path means a file that may not even be there. */
export function namesDocument(target: string): boolean {
  return DOCUMENT_PATTERN.test(target) && (!ELSEWHERE_PATTERN.test(target) || KNOWLEDGE_PATTERN.test(target));
}

/** Where a model means a page of a feature, and where a file, only they know. */
export async function openDocument(target: string, scope: FileScope): Promise<void> {
  for (const open of contributionsTo("linkOpeners")) if (await open(target)) return;
  await openFile(percentDecoded(target.replace(/#.*/, "")), scope);
}
