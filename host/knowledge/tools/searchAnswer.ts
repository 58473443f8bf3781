import { readTextIfThere } from "../common/files.ts";
import { distinct } from "../common/text.ts";
import { stemOf, tokenize } from "../vault/WikiSearchIndex.ts";
import type { WikiVault } from "../vault/WikiVault.ts";

const NAMED_TITLES = 5;

/**
 * The hits, and which words of the query none of them has: who asks in German gets a customer's page, and not the terms
 * that only a Chinese document has. The newest titles show in which languages to ask again.
 */
export async function searchAnswer(
  vault: WikiVault,
  query: string,
  hits: readonly { path: string }[],
): Promise<readonly unknown[] | string> {
  const texts = await Promise.all(
    hits.map(async ({ path }) => (await readTextIfThere(vault.layout.absolute(path)))?.toLowerCase() ?? ""),
  );
  const missing = wordsOf(query).filter((word) => {
    const parts = tokenize(word).map(stemOf);
    return !texts.some((text) => parts.some((part) => text.includes(part)));
  });
  if (hits.length > 0 && missing.length === 0) return hits;
  const documents = [...(await vault.searched())];
  if (documents.length === 0) return "本地知识库还是空的。";
  documents.sort((one, other) => other.updated.localeCompare(one.updated));
  const titles = documents.slice(0, NAMED_TITLES).map(({ title }) => `「${title}」`);
  const advice = `换成资料所用的语言再搜，最新的几篇是：${titles.join("")}`;
  if (hits.length === 0) return `本地知识库中没有找到与「${query}」相关的页面。请${advice}`;
  return [...hits, `以上都没有提到「${missing.join("」「")}」。如果答案不在其中，请${advice}`];
}

/** Short Latin words are mostly articles and the like. */
function wordsOf(query: string): string[] {
  return distinct(query.match(/[\u3400-\u9fff]{2,}|[[\p{L}\p{M}\p{N}_.\/\-]--[\u3400-\u9fff]]{4,}/gv) ?? []);
}
