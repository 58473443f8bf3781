import type { ElementState, ShownPage, StorageKind } from "../../shared/pageAutomation.ts";
import type { Rectangle } from "../../shared/Rectangle.ts";
import {
  centre,
  elementsIn,
  findElement,
  isChecked,
  isEnabled,
  isVisible,
  oneLine,
  parentOf,
  renderedText,
  requireElement,
  shownValue,
} from "./elements.ts";
import { nameOf } from "./names.ts";

const LONGEST_SIDE = 16_384;

export const PDF_NOTICE =
  "这是一个 PDF 文件，网页工具读不到其中的内容。请用 download（selector 填 body）保存到本机后再读取。";

const FRAMES_NOTICE =
  "页面中有内嵌框架，其内容不在这里。同一网站的框架可用 eval 通过 contentDocument 读取和操作，其他的可用 open 打开其地址：";
const SEALED_NOTICE = "页面中有封闭的组件，其内容读不到，只能用 screenshot 查看，用 press 操作：";
const SCROLLED_NOTICE = "页面中的长列表只载入眼前的行，其余的先 scroll 再 read，或先用页面上的筛选。";
/** A page that holds more draws all its rows. */
const MOST_HELD = 2000;
const MOST_TOLD = 5;
const MOST_LINES = 3000;

/** What the browser shows of a PDF is a picture. */
export function isPdf(): boolean {
  return document.contentType === "application/pdf";
}

/** What a page shows in frames and closed components, or once it is scrolled, is no part of its document. */
export function unseenNotice(all: Element[]): string {
  // Smaller ones count visitors, or hold a button.
  const isLarge = (element: Element) =>
    element.clientWidth >= 200 && element.clientHeight >= 100 && isVisible(element);
  const parts = all.filter(({ firstElementChild, shadowRoot }) => firstElementChild ?? shadowRoot);
  const candidates = all.filter(({ localName }) => /frame$|-/.test(localName));
  const frames = candidates.filter((element) => element.matches("iframe, frame") && isLarge(element));
  const sealed = candidates.filter(
    (element) =>
      element.localName.includes("-") &&
      element.matches(":defined") &&
      !element.shadowRoot &&
      !renderedText(element) &&
      !element.querySelector("*") &&
      isLarge(element),
  );
  const addresses = frames.map(
    (frame) => oneLine((frame as HTMLIFrameElement).src).slice(0, 160) || "about:blank",
  );
  const notice = (words: string, names: string[]) =>
    names.length > 0 ? [words, ...names.slice(0, MOST_TOLD).map((name) => `- ${name}`)] : [];
  return [
    ...notice(FRAMES_NOTICE, addresses),
    ...notice(
      SEALED_NOTICE,
      sealed.map(({ localName }) => localName),
    ),
    ...(parts.some((part) => isLarge(part) && holdsOnlyRowsInView(part)) ? [SCROLLED_NOTICE] : []),
  ].join("\n");
}

/** Long lists leave room for the rows that they draw only once they are scrolled to. */
function holdsOnlyRowsInView(part: Element): boolean {
  const { scrollHeight, clientHeight } = part;
  if (scrollHeight < 2 * clientHeight || part.querySelectorAll("*").length > MOST_HELD) return false;
  if (holdsText(part) || part.matches("textarea")) return false;
  if (part !== document.scrollingElement && !isScrollable(part)) return false;
  const boxes = elementsIn(part)
    .flatMap(filledBoxes)
    .sort((a, b) => a.top - b.top);
  let end = boxes[0]?.top ?? 0;
  for (const { top, bottom } of boxes) {
    if (top - end > clientHeight) return true;
    end = Math.max(end, bottom);
  }
  return false;
}

/** Of an element that only holds others, its edges. */
function filledBoxes(element: Element): { top: number; bottom: number }[] {
  const { top, bottom, height } = element.getBoundingClientRect();
  if (height === 0) return [];
  const isFilled = holdsText(element) || element.matches("img, svg, canvas, video, iframe");
  return isFilled ? [{ top, bottom }] : [top, bottom].map((edge) => ({ top: edge, bottom: edge }));
}

export const holdsText = ({ childNodes }: Element) =>
  [...childNodes].some((node) => node instanceof Text && node.data.trim());

export function shown(): ShownPage {
  const timer = setTimeout(() => {});
  clearTimeout(timer);
  return { lines: shownLines(), timer };
}

/** The browser counts the frames that a page asks for. */
export function frameNumber(): number {
  const frame = requestAnimationFrame(() => {});
  cancelAnimationFrame(frame);
  return frame;
}

/** `lastFrame`: where the page has asked for none since that one, there is none to wait for. */
export async function shownNext(lastFrame?: number): Promise<ShownPage> {
  const isStill = lastFrame !== undefined && frameNumber() === lastFrame + 1;
  await new Promise<void>((resolve) => {
    // It may have put off some of its work all the same.
    if (isStill) scheduler.postTask(() => resolve(), { priority: "background" });
    else requestAnimationFrame(() => scheduler.postTask(() => resolve()));
    // A page that nobody sees may draw nothing.
    scheduler.postTask(() => resolve(), { delay: 100 });
  });
  return shown();
}

function shownLines(): string[] {
  const refused = [...document.querySelectorAll(":user-invalid")];
  const complaints = refused.map(
    (field) => `${nameOf(field)}: ${(field as HTMLInputElement).validationMessage}`,
  );
  const lines = isPdf() ? [] : renderedText(document.body).split("\n").map(oneLine).filter(Boolean);
  return [...complaints, ...lines].slice(0, MOST_LINES);
}

export function text(selector?: string): string {
  if (isPdf()) throw new Error(PDF_NOTICE);
  if (selector === undefined)
    return [renderedText(document.body), unseenNotice(elementsIn(document))].filter(Boolean).join("\n\n");
  const element = requireElement(selector);
  return renderedText(element) || element.textContent || shownValue(element);
}

export function isInState(selector: string, state: ElementState): boolean {
  const element = findElement(selector);
  if (!element) return false;
  if (state === "checked") return isChecked(element);
  if (state === "enabled") return isEnabled(element);
  return isVisible(element) && Number(getComputedStyle(element).opacity || 1) > 0;
}

/** The page, or the largest part that moves where the page itself is at its end or stands still. */
export function scrollBy(x: number, y: number, selector?: string): { x: number; y: number } {
  const page = document.scrollingElement ?? document.documentElement;
  const placeOf = ({ scrollLeft, scrollTop }: Element) => ({ x: scrollLeft, y: scrollTop });
  const area = ({ clientWidth, clientHeight }: Element) => clientWidth * clientHeight;
  const parts = elementsIn(document)
    .filter(isScrollable)
    .sort((a, b) => area(b) - area(a));
  const named = selector === undefined ? [] : partsAround(requireElement(selector));
  for (const element of [...named, page, ...parts]) {
    const before = placeOf(element);
    element.scrollBy({ left: x, top: y, behavior: "instant" });
    const after = placeOf(element);
    if (after.x !== before.x || after.y !== before.y) return after;
  }
  return placeOf(page);
}

/** What fills the element, then what holds it. */
function partsAround(element: Element): Element[] {
  const { clientWidth, clientHeight } = element;
  const isFilledBy = (part: Element) =>
    part.clientWidth > clientWidth / 2 && part.clientHeight > clientHeight / 2;
  const parts = elementsIn(element).filter(isFilledBy);
  for (let holder = parentOf(element); holder; holder = parentOf(holder)) parts.push(holder);
  return parts.filter(isScrollable);
}

function isScrollable(element: Element): boolean {
  const { scrollWidth, clientWidth, scrollHeight, clientHeight } = element;
  const isLarger = scrollWidth > clientWidth || scrollHeight > clientHeight;
  return isLarger && /auto|scroll/.test(getComputedStyle(element).overflow) && isVisible(element);
}

export function scrollIntoView(selector: string): Rectangle {
  const element = requireElement(selector);
  centre(element);
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}

export function captureArea(selector?: string): Rectangle {
  if (selector === undefined) {
    const [page, body] = [document.documentElement, document.body];
    const width = Math.max(page.scrollWidth, body?.scrollWidth ?? 0);
    const height = Math.max(page.scrollHeight, body?.scrollHeight ?? 0);
    return { x: 0, y: 0, width: Math.min(width, LONGEST_SIDE), height: Math.min(height, LONGEST_SIDE) };
  }
  const { x, y, width, height } = scrollIntoView(selector);
  return {
    x: Math.max(0, Math.floor(x + scrollX)),
    y: Math.max(0, Math.floor(y + scrollY)),
    width: Math.max(1, Math.ceil(width)),
    height: Math.max(1, Math.ceil(height)),
  };
}

const storageOf = (kind: StorageKind) => (kind === "session" ? sessionStorage : localStorage);

export function readStorage(kind: StorageKind, name?: string): unknown {
  const storage = storageOf(kind);
  if (name) return { name, value: storage.getItem(name) };
  const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? "");
  return Object.fromEntries(keys.map((key) => [key, storage.getItem(key)]));
}

export function writeStorage(kind: StorageKind, name: string, value: string): unknown {
  const storage = storageOf(kind);
  storage.setItem(name, value);
  return { name, value: storage.getItem(name) };
}

export function clearStorage(kind: StorageKind, name?: string): unknown {
  const storage = storageOf(kind);
  if (name) storage.removeItem(name);
  else storage.clear();
  return { cleared: name || "*" };
}
