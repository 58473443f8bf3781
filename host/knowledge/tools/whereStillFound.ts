import { distinct } from "../common/text.ts";
import { searchableText } from "../vault/WikiSearchIndex.ts";
import type { WikiVault, WikiWriteResult } from "../vault/WikiVault.ts";

/** Strangers in the chat channels and at the big screen are answered from the knowledge base, whomever a page is for. */
export const HEARD_BY_OTHERS =
  "客户和来访者向你提问时，也查得到这些资料：其中有底价、成本或别的客户的情况，就提醒用户。";

const MOST_NAMES = 8;
const MOST_PAGES = 5;

/** A name, an expression of Chinese characters or a price. */
const TELLING = /\p{Lu}\p{L}{3,}|\p{Script=Han}{2,}|\d+\.\d+/gu;

/** Tells where customers still find what a page no longer has: models take such a change for a deletion. */
export async function whereStillFound(
  vault: WikiVault,
  { page, replaced }: WikiWriteResult,
): Promise<string | undefined> {
  const before = replaced?.content ?? "";
  const lost = wordsOnlyIn(before, page.content);
  // Where about as much is new, the page was corrected or put in other words, and only names are told.
  const isShorter = wordsOnlyIn(page.content, before).length * 2 < lost.length;
  const gone = lost.filter((word) => isShorter || /^\p{Lu}/u.test(word)).slice(0, MOST_NAMES);
  if (gone.length === 0) return undefined;
  const hits = await vault.queryAll(gone.join(" "), MOST_PAGES);
  const pages = await Promise.all(hits.map(({ path }) => vault.searchedPage(path)));
  const holding = pages.flatMap((found) =>
    found && gone.some((word) => searchableText(found).includes(word)) ? found.path : [],
  );
  const paths = distinct(holding);
  if (paths.length === 0) return undefined;
  return `${gone.join("、")} 仍能在 ${paths.join("、")} 查到，客户问起也会查到。用户不想这样，就改写这些页面；资料只能用 wiki_archive 整份去掉，其中还要用的先写进页面`;
}

function wordsOnlyIn(text: string, other: string): string[] {
  return distinct(text.match(TELLING) ?? []).filter((word) => !other.includes(word));
}
