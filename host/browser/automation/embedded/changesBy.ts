import { setTimeout as delay } from "node:timers/promises";
import type { View } from "../../../../desktop/views/View.ts";
import type { AutomatedPage } from "./AutomatedPage.ts";
import type { PageWorkplace } from "./EmbeddedTool.ts";

const PATIENCE_MS = 600;
/** Of a press that has been refused before: told too early that the refusal stands, the agent begins anew. */
const SECOND_PATIENCE_MS = 3000;
const ANSWER_LIMIT_MS = 5000;
const PREPARING_LIMIT_MS = 3000;
const POLL_MS = 100;
const MOST_LINES = 10;
const MOST_GONE = 3;
const LONGEST_LINE = 160;

/** What the user sees of an action. Empty where that is nothing. */
interface PageChanges {
  /** The page went elsewhere, or has opened a tab, in which the agent goes on. */
  tab?: string;
  url?: string;
  title?: string;
  isLoading?: true;
  appeared?: string[];
  gone?: string[];
  /** What the same press brought the last time: a site that refuses again may leave its words as they stand. */
  stillShown?: string[];
  /** The site has not answered yet what the page has sent it, and the page may look as if nothing had been done. */
  unanswered?: string;
  /** What the agent had entered in other rows, and the page has put back, or not sent. */
  undone?: string;
}

/** What has last appeared in each page as a key or an element was pressed, by its name or reference. */
const newsOf = new WeakMap<View, Map<string, string[]>>();

/** What each page showed as the last action there was told. */
const lastToldOf = new WeakMap<View, { url: string; lines: string[] }>();

/** What each page has shown since it was opened, in any of its steps. */
const shownBy = new WeakMap<View, Set<string>>();

const UNANSWERED = "页面已向网站提交，网站还没有答复。先等结果，不要再次提交。";
const UNDONE = "这次操作没有保存下列各行。请逐行填写并保存：";

/** What came of the work. A press that saves one row can have the page draw all the others anew. */
export async function changesBy<Result>(
  work: () => Promise<Result>,
  page: AutomatedPage,
  place: PageWorkplace,
  pressed = "",
): Promise<{ result: Result; changes: PageChanges }> {
  const { view } = page;
  const { requests, submissions } = view;
  const entries = pressed && view.hasEntries ? await page.read("entriesBeside", pressed) : [];
  const { result, changes } = await shownChangesBy(work, page, place, pressed);
  if (changes.tab || changes.isLoading) return { result, changes };
  const rows: string[] = [];
  if (entries.length > 0) {
    if (view.requests !== requests) await page.stillness();
    rows.push(...(await page.read("undone", entries)));
  }
  if (pressed && view.hasEntries && view.submissions !== submissions) {
    const waiting = await page.read("waiting", entries, pressed);
    // Their turn may be the next.
    if (place.isLast) rows.push(...waiting);
  }
  const undone = [UNDONE, ...rows.slice(0, MOST_LINES)].join("\n");
  return { result, changes: { ...changes, ...(rows.length > 0 && { undone }) } };
}

/**
 * Answers also what the work has changed on the page. Nobody asks again after the last action, so that one waits for
 * what the page has begun, as does one that the site has yet to answer.
 */
async function shownChangesBy<Result>(
  work: () => Promise<Result>,
  page: AutomatedPage,
  { tab, looks, isLast }: PageWorkplace,
  pressed: string,
): Promise<{ result: Result; changes: PageChanges }> {
  const { view } = page;
  const before = looks.lines ?? (await looks.lookAt(page));
  const known = shownBy.get(view) ?? new Set();
  shownBy.set(view, known);
  for (const line of before) known.add(line);
  const [url, tabId] = [view.url, tab.state?.id];
  const earlier = new Set(view.awaited);
  const { submissions } = view;
  const preparedBy = performance.now() + PREPARING_LIMIT_MS;
  tab.isAnswered = () => [...view.unanswered].every((request) => earlier.has(request));
  tab.isPreparing = () =>
    performance.now() < preparedBy &&
    view.url === url &&
    view.submissions === submissions &&
    [...view.awaited].some((request) => !earlier.has(request));
  looks.lines = undefined;
  const result = await work();
  const { state } = tab;
  if (state && state.id !== tabId)
    return { result, changes: { tab: state.id, url: state.url, title: state.title } };
  let meanwhile = before;
  if (tab.isPreparing() || !tab.isAnswered()) {
    meanwhile = looks.lines ?? (await looks.lookAt(page));
    // Who hears only that it has been sent calls it done, though the site may refuse it.
    await tab.siteAnswer(page.signal, ANSWER_LIMIT_MS);
    looks.lines = undefined;
  }
  const isRepeated = newsOf.get(view)?.has(pressed);
  const deadline = performance.now() + (isRepeated ? SECOND_PATIENCE_MS : PATIENCE_MS);
  while (true) {
    if (view.isLeaving) return { result, changes: { isLoading: true } };
    const lines = looks.lines ?? (await looks.lookAt(page, isLast));
    const changes = compare(before, lines, known);
    if (view.url !== url) return { result, changes: { url: view.url, title: view.title, ...changes } };
    const isUnanswered = !tab.isAnswered();
    const isOver = performance.now() >= deadline || !(isUnanswered || (isLast && looks.mayChange));
    const hasChanged = Object.keys(changes).length > 0;
    if (hasChanged || isOver) {
      // A site that refuses the same once more has taken its words away meanwhile.
      const told = hasChanged ? changes : compare(meanwhile, lines, known);
      lastToldOf.set(view, { url, lines });
      const news = newsOf.get(view) ?? new Map<string, string[]>();
      if (pressed && told.appeared) newsOf.set(view, news.set(pressed, told.appeared));
      const earlierNews = (!told.appeared && news.get(pressed)) || [];
      const stillShown = earlierNews.filter((line) => lines.some((each) => each.startsWith(line)));
      return {
        result,
        changes: {
          ...told,
          ...(stillShown.length > 0 && { stillShown }),
          ...(isUnanswered && { unanswered: UNANSWERED }),
        },
      };
    }
    looks.lines = undefined;
    await delay(POLL_MS, undefined, { signal: page.signal });
  }
}

/** What has appeared since the last action was told, such as the site's word that it has sent an order. */
export async function appearedSince(page: AutomatedPage): Promise<string[]> {
  const { view } = page;
  const told = lastToldOf.get(view);
  if (told?.url !== view.url) return [];
  const { lines } = await page.read("shown");
  return linesLacking(lines, told.lines, MOST_LINES);
}

function compare(before: string[], after: string[], known: ReadonlySet<string>): PageChanges {
  // A form that is there again would hide the word that the last one has been received.
  const newestFirst = after.toSorted((one, other) => Number(known.has(one)) - Number(known.has(other)));
  const appeared = linesLacking(newestFirst, before, MOST_LINES);
  // What has come tells more than what had to make room for it.
  const gone = appeared.length > 0 ? [] : linesLacking(before, after, MOST_GONE);
  return { ...(appeared.length > 0 && { appeared }), ...(gone.length > 0 && { gone }) };
}

function linesLacking(lines: string[], others: string[], most: number): string[] {
  const known = new Set(others);
  const lacking = [...new Set(lines)].filter((line) => !known.has(line));
  const told = lacking.slice(0, most).map((line) => line.slice(0, LONGEST_LINE));
  return lacking.length > most ? [...told, `… +${lacking.length - most}`] : told;
}
