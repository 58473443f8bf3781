import { EXTRACT_NAME, isEvidenceCategory } from "../../../shared/knowledge/records.ts";
import type { WikiPage } from "../../../shared/knowledge/wiki.ts";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { distinct, withSlashes } from "../common/text.ts";
import { searchableText, stemOf, tokenize } from "../vault/WikiSearchIndex.ts";
import type { WikiVault } from "../vault/WikiVault.ts";

const NAMED_TITLES = 5;
const NAMED_NEWER = 3;

interface Hit {
  path: string;
  title: string;
  updated: string;
}

interface Dated {
  hit: Hit;
  isDocument: boolean;
}

/**
 * The hits, each with newer ones on the same subject, since most answers come from the first, and a document with the page
 * that it was worked into, which may be in another language. Then which words of the query none of them has: who asks in
 * German gets a customer's page, and not the terms that only a Chinese document has. The newest titles show in which
 * languages to ask again.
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
      return { hit, page, held, isDocument: isDocument(page) };
    }),
  );
  const citations = (await vault.pages())
    .filter(({ type }) => !isEvidenceCategory(type))
    .flatMap((page) => page.sources.map((source) => ({ page, source: withSlashes(percentDecoded(source)) })));
  const answer = found.map((one) => {
    const { hit, page, held } = one;
    const isOnSubject = (other: typeof held) =>
      held.length > 0 && held.filter((word) => other.includes(word)).length * 2 >= held.length;
    // The first alone may be about another customer's price.
    const olderThan = found
      .filter((other) => isNewer(other, one) && isOnSubject(other.held))
      .map((other) => `${other.hit.title} (${other.hit.updated.slice(0, 10)})`)
      .slice(0, NAMED_NEWER);
    const result = page && pageRestingOn(page, citations);
    const isFound = hits.some(({ path }) => path === result?.path);
    const { path, title, ...rest } = hit;
    return {
      path,
      title,
      ...(olderThan.length > 0 && { olderThan }),
      ...(result && { workedInto: isFound ? result.path : `${result.path}: ${result.summary}` }),
      ...rest,
    };
  });
  // Many take the first hit, and a document still says what its page has corrected since.
  const isSettled = ({ workedInto }: (typeof answer)[number]) => hits.some(({ path }) => path === workedInto);
  answer.sort((one, other) => Number(isSettled(one)) - Number(isSettled(other)));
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

/** Who has worked several documents into one page has settled there what they say differently. */
function pageRestingOn(
  { type, path, sources }: WikiPage,
  citations: readonly { page: WikiPage; source: string }[],
): WikiPage | undefined {
  if (!isDocument({ type })) return undefined;
  const places = [path, ...sources].map((place) => place.replace(`/${EXTRACT_NAME}`, ""));
  return citations.find(({ source }) => places.some((place) => source.includes(place)))?.page;
}

function isDocument(page: Pick<WikiPage, "type"> | undefined): boolean {
  return page !== undefined && isEvidenceCategory(page.type.replace(".", ""));
}

/** Documents of one day were often taken in together; but what somebody has written since then corrects them. */
function isNewer(one: Dated, other: Dated): boolean {
  const [date, otherDate] = [dateOf(one.hit), dateOf(other.hit)];
  if (date !== otherDate) return otherDate !== "" && date > otherDate;
  return one.isDocument !== other.isDocument && one.hit.updated > other.hit.updated;
}

/** Short Latin words are mostly articles and the like. */
function wordsOf(query: string): string[] {
  return distinct(query.match(/[\u3400-\u9fff]{2,}|[[\p{L}\p{M}\p{N}_.\/\-]--[\u3400-\u9fff]]{4,}/gv) ?? []);
}

/** Last year's price list may come after this year's. */
function dateOf({ title, updated }: Hit): string {
  const year = /(?<![a-z0-9]-?)20[1-9]\d(?=(?:\d\d){0,2}(?!\d))/i.exec(title)?.[0];
  const date = updated.slice(0, 10);
  return year && year < date.slice(0, 4) ? `${year}-12-31` : date;
}
