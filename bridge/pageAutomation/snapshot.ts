import { describe } from "./descriptions.ts";
import { elementsIn, isVisible, oneLine, parentOf, requireElement } from "./elements.ts";
import { interactiveElements } from "./interactive.ts";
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
  const all = interactive ? interactiveElements(root) : [...elementsIn(root)].filter(isVisible);
  const elements = after === undefined ? all : all.slice(all.indexOf(requireElement(after)) + 1);
  const list = listOf(elements);
  if (list.length === 0) list.push(isPdf() ? PDF_NOTICE : "页面中没有可交互元素");
  const unseen = unseenNotice(root);
  return `Page: ${oneLine(document.title) || "Untitled"}\nURL: ${location.href}\n\n${list.join("\n")}${unseen && `\n\n${unseen}`}`;
}

function listOf(elements: Element[]): string[] {
  const kept = withShortLists(elements);
  const lines = describe(kept);
  const places = kept.map((element) => elements.indexOf(element));
  return lines.flatMap((line, index) => {
    const leftOut = (places[index + 1] ?? elements.length) - (places[index] ?? 0) - 1;
    const reference = /\[ref=(e\d+)\]/.exec(line)?.[1];
    const omission = `… 此处省略 ${leftOut} 个元素，用 snapshot 加 after: "@${reference}" 继续列出`;
    return leftOut > 0 ? [`- ${line}`, omission] : `- ${line}`;
  });
}

/** What stands outside long lists is listed whole, and the lists share the room that is left. */
function withShortLists(elements: Element[]): Element[] {
  if (elements.length <= MOST_ELEMENTS) return elements;
  const paths = new Map<Element, string>();
  const pathOf = (element: Element | null): string => {
    if (!element) return "";
    const path = paths.get(element) ?? `${pathOf(parentOf(element))}>${element.localName}`;
    paths.set(element, path);
    return path;
  };
  const shortestFirst = [...Map.groupBy(elements, pathOf).values()].sort((a, b) => a.length - b.length);
  const kept = new Set<Element>();
  let longest: number | undefined;
  for (const [index, list] of shortestFirst.entries()) {
    const share = Math.floor((MOST_ELEMENTS - kept.size) / (shortestFirst.length - index));
    // All that are cut get one length, so that the rows of a table stay whole.
    if (list.length > share) longest ??= Math.max(share, LAST_OF_LIST + 1);
    const head = longest === undefined ? list : list.slice(0, longest - LAST_OF_LIST);
    for (const element of [...head, ...list.slice(-LAST_OF_LIST)]) kept.add(element);
  }
  return elements.filter((element) => kept.has(element));
}
