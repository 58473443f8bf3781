import { describe } from "./descriptions.ts";
import { elementsIn, oneLine, parentOf, requireElement } from "./elements.ts";
import { isShown, mayBeUsed } from "./interactive.ts";
import { isPdf, PDF_NOTICE, unseenNotice } from "./reading.ts";

const MOST_ELEMENTS = 500;
/** Of a list that is cut short these stay: a button below it can stand there like one more row. */
const LAST_OF_LIST = 5;

/** The page as a list of its elements, each with its reference. */
export function snapshot(interactive: boolean, rootSelector?: string, after?: string): string {
  const root =
    rootSelector === undefined
      ? document
      : requireElement(rootSelector, `Snapshot root not found: ${rootSelector}`);
  const all = elementsIn(root);
  const rest = after === undefined ? all : all.slice(all.indexOf(requireElement(after)) + 1);
  const list = listOf(interactive ? rest.filter(mayBeUsed) : rest);
  if (list.length === 0) list.push(isPdf() ? PDF_NOTICE : "页面中没有可交互元素");
  const unseen = unseenNotice(all);
  return `Page: ${oneLine(document.title) || "Untitled"}\nURL: ${location.href}\n\n${list.join("\n")}${unseen && `\n\n${unseen}`}`;
}

/** Asking whether an element is shown takes the longest, so only those are asked that may come into the list. */
function listOf(elements: Element[]): string[] {
  const kept = withShortLists(elements);
  const places = [...elements.keys()].filter((place) => kept.has(elements[place] as Element));
  const lines = describe(elements.filter((element) => kept.has(element)));
  return lines.flatMap((line, index) => {
    const leftOut = elements.slice((places[index] ?? 0) + 1, places[index + 1]);
    if (!leftOut.some(isShown)) return `- ${line}`;
    const reference = /\[ref=(e\d+)\]/.exec(line)?.[1];
    return [
      `- ${line}`,
      `… 此处省略 ${leftOut.length} 个元素，用 snapshot 加 after: "@${reference}" 继续列出`,
    ];
  });
}

/** What stands outside long lists is listed whole, and the lists share the room that is left. */
function withShortLists(elements: Element[]): Set<Element> {
  if (elements.length <= MOST_ELEMENTS) return new Set(elements.filter(isShown));
  const paths = new Map<Element, string>();
  const pathOf = (element: Element | null): string => {
    if (!element) return "";
    const path = paths.get(element) ?? `${pathOf(parentOf(element))}>${element.localName}`;
    paths.set(element, path);
    return path;
  };
  const shortestFirst = [...Map.groupBy(elements, (element) => pathOf(parentOf(element))).values()]
    .flatMap((list) => [...Map.groupBy(list, ({ localName }) => localName).values()])
    .sort((a, b) => a.length - b.length);
  const kept = new Set<Element>();
  let longest: number | undefined;
  for (const [index, list] of shortestFirst.entries()) {
    const share = Math.floor((MOST_ELEMENTS - kept.size) / (shortestFirst.length - index));
    const head = firstShown(list, longest === undefined ? share + 1 : longest - LAST_OF_LIST);
    // All that are cut get one length, so that the rows of a table stay whole.
    if (head.length > share) longest ??= Math.max(share, LAST_OF_LIST + 1);
    const tail = longest === undefined ? [] : firstShown(list.toReversed(), LAST_OF_LIST);
    for (const element of [...head.slice(0, longest && longest - LAST_OF_LIST), ...tail]) kept.add(element);
  }
  return kept;
}

function firstShown(list: Element[], most: number): Element[] {
  const shown: Element[] = [];
  for (const element of list) {
    if (shown.length >= most) break;
    if (isShown(element)) shown.push(element);
  }
  return shown;
}
