import { readFile } from "node:fs/promises";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import { exists } from "../../../runtime/files/exists.ts";
import { isEvidenceCategory, SOURCE_CATEGORY } from "../../../shared/knowledge/records.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { firstHeading } from "../common/markdown.ts";
import { firstCharacters } from "../common/text.ts";
import { composePage, titleKey } from "../vault/pageComposition.ts";
import { toPage } from "../vault/pageFormat.ts";
import { type WikiVault, writtenMessage } from "../vault/WikiVault.ts";

const LONGEST_HEADING = 70;

/**
 * Creates a page for each text in `.raw/`. The search then finds the text, and pages can link to it, before the agent
 * has worked it into other pages. A text that already has a page keeps it. Returns the paths of the pages.
 */
export function writeSourcePages(
  vault: WikiVault,
  texts: readonly string[],
  category: string,
): Promise<string[]> {
  return vault.change(async (pages, log) => {
    const titles = new Set(pages.map(({ title }) => titleKey(title)));
    const paths: string[] = [];
    for (const text of texts) {
      const standsForText = ({ type, sources }: WikiPage) =>
        isEvidenceCategory(type) && sources.includes(text);
      const present = pages.find(standsForText);
      if (present) {
        paths.push(present.path);
        continue;
      }
      const content = await readFile(vault.layout.absolute(text), "utf8");
      const title = await freeTitle(vault, SOURCE_CATEGORY, titles, titleFor(content));
      const input = { title, type: SOURCE_CATEGORY, content, sources: [text], tags: [category] };
      const [file, page] = [vault.pageFile(SOURCE_CATEGORY, title), composePage(input, undefined)];
      await replaceFile(file, page);
      titles.add(titleKey(title));
      const written = { created: true, page: toPage(vault.layout.relativeToRoot(file), page) };
      log(writtenMessage(written));
      paths.push(written.page.path);
    }
    return paths;
  });
}

/**
 * Adds the kind of the document to its title, as in "Price list (pdf)". The title alone stays free for the page that
 * the agent writes from the document.
 */
function titleFor(content: string): string {
  const kind = /^> Original: .*\.(\w+)$/m.exec(content)?.[1]?.toLowerCase() ?? "txt";
  const name = (firstHeading(content) ?? "").replace(/[\\/:*?"<>|\p{Cc}\s]+/gu, " ");
  return `${firstCharacters(name.trim(), LONGEST_HEADING) || "资料"} (${kind})`;
}

/** Returns the wanted title. If another page has it, a number is added. */
export async function freeTitle(
  vault: WikiVault,
  type: string,
  titles: { has(key: string): boolean },
  wanted: string,
): Promise<string> {
  for (let number = 0; ; number++) {
    const title = number === 0 ? wanted : `${wanted} ${number + 1}`;
    if (!titles.has(titleKey(title)) && !(await exists(vault.pageFile(type, title)))) return title;
  }
}
