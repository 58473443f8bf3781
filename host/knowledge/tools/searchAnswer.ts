import { distinct } from "../common/text.ts";
import { searchableText, stemOf, tokenize } from "../vault/WikiSearchIndex.ts";
import type { WikiVault } from "../vault/WikiVault.ts";

const NAMED_TITLES = 5;
/** Documents that were taken in together are as old as each other. */
const TOGETHER_MS = 60_000;

interface Hit {
  path: string;
  title: string;
  updated: string;
}

/**
 * The hits, each with a newer one on the same subject, since most answers come from the first; and which words of the
 * query none of them has: who asks in German gets a customer's page, and not the terms that only a Chinese document has.
 * The newest titles show in which languages to ask again.
 */
export async function searchAnswer(
  vault: WikiVault,
  query: string,
  hits: readonly Hit[],
): Promise<readonly unknown[] | string> {
  const words = wordsOf(query).map((word) => {
    const parts = tokenize(word).map(stemOf);
    // The "20" of an article's number stands in every date.
    return { word, parts: /\d/.test(word) ? parts.slice(0, 1) : parts };
  });
  const found = await Promise.all(
    hits.map(async (hit) => {
      const page = await vault.searchedPage(hit.path);
      const text = page ? searchableText(page).toLowerCase() : "";
      const held = words.filter(({ parts }) => parts.some((part) => text.includes(part)));
      return { hit, held, time: timeOf(hit) };
    }),
  );
  const answer = found.map(({ hit, held, time }) => {
    const isOnSubject = (other: typeof held) =>
      held.length > 0 && held.filter((word) => other.includes(word)).length * 2 >= held.length;
    const newer = found.find((other) => other.time > time + TOGETHER_MS && isOnSubject(other.held))?.hit;
    if (!newer) return hit;
    const { path, title, ...rest } = hit;
    return { path, title, olderThan: `${newer.title} (${newer.updated.slice(0, 10)})`, ...rest };
  });
  const missing = words.filter((word) => !found.some(({ held }) => held.includes(word)));
  if (hits.length > 0 && missing.length === 0) return answer;
  const documents = [...(await vault.searched())];
  if (documents.length === 0) return "本地知识库还是空的。";
  documents.sort((one, other) => other.updated.localeCompare(one.updated));
  const titles = documents.slice(0, NAMED_TITLES).map(({ title }) => `「${title}」`);
  const advice = `换成资料所用的语言再搜，最新的几篇是：${titles.join("")}`;
  if (hits.length === 0) return `本地知识库中没有找到与「${query}」相关的页面。请${advice}`;
  const named = missing.map(({ word }) => `「${word}」`).join("");
  return [...answer, `以上都没有提到${named}。如果答案不在其中，请${advice}`];
}

/** Short Latin words are mostly articles and the like. */
function wordsOf(query: string): string[] {
  return distinct(query.match(/[\u3400-\u9fff]{2,}|[[\p{L}\p{M}\p{N}_.\/\-]--[\u3400-\u9fff]]{4,}/gv) ?? []);
}

/** Last year's price list may be taken in after this year's. */
function timeOf({ title, updated }: Hit): number {
  const year = /(?<![a-z0-9]-?)20[1-9]\d(?=(?:\d\d){0,2}(?!\d))/i.exec(title)?.[0];
  return Math.min(Date.parse(updated), year ? Date.UTC(Number(year) + 1, 0) : Infinity);
}
