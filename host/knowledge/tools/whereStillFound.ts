import { distinct } from "../common/text.ts";
import { searchableText } from "../vault/WikiSearchIndex.ts";
import type { WikiVault, WikiWriteResult } from "../vault/WikiVault.ts";

const MOST_NAMES = 8;
const MOST_PAGES = 5;

/** Tells where customers still find the names that a page no longer has: models take such a change for a deletion. */
export async function whereStillFound(
  vault: WikiVault,
  { page, replaced }: WikiWriteResult,
): Promise<string | undefined> {
  const names = replaced?.content.match(/\p{Lu}\p{L}{3,}/gu) ?? [];
  const gone = distinct(names.filter((name) => !page.content.includes(name))).slice(0, MOST_NAMES);
  if (gone.length === 0) return undefined;
  const hits = await vault.query(gone.join(" "), MOST_PAGES);
  const pages = await Promise.all(hits.map(({ path }) => vault.searchedPage(path)));
  const paths = pages.flatMap((found) =>
    found && gone.some((name) => searchableText(found).includes(name)) ? found.path : [],
  );
  if (paths.length === 0) return undefined;
  return `${gone.join("、")} 仍能在 ${paths.join("、")} 查到，客户问起也会查到。用户不想这样，就用 wiki_archive 去掉`;
}
