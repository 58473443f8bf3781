// Runs in the frame of a widget: shows the markup that the page posts, and tells it the height.
import type { MessageFromWidget, MessageToWidget } from "../../shared/widgetFrame.ts";
import { followForms } from "./forms.ts";
import { fixViewportHeight, frameHeight, VIEWPORT_HEIGHT } from "./viewportHeight.ts";

/** What a script draws when the page has loaded may take a moment to stand. */
const SETTLE_MS = 100;

/** The frame is as tall as the widget. Over the whole window it has a height of its own. */
let growsWithContent = false;
let reportedHeight: number | undefined;
let reportedWidth = 0;
let isReportDue = false;

function post(message: MessageFromWidget): void {
  // The page learns from the browser, not from us, whether the user has just acted in this frame.
  parent.postMessage(message, { targetOrigin: "*", includeUserActivation: true } as WindowPostMessageOptions);
}

/** By the body's children: the document's own height never falls below the frame's, which could then not shrink. */
function measureHeight(): number {
  const { paddingTop, paddingBottom, marginBottom } = getComputedStyle(document.body);
  const { top } = document.documentElement.getBoundingClientRect();
  const edge = [...document.body.childNodes]
    .map(boxOf)
    .reduce(
      (lowest, box) => (box?.height ? Math.max(lowest, box.bottom - top) : lowest),
      Number.parseFloat(paddingTop),
    );
  // Content wider than the frame has one.
  const scrollBar = frameHeight() - document.documentElement.clientHeight;
  const below = Number.parseFloat(paddingBottom) + Number.parseFloat(marginBottom);
  return Math.max(1, Math.ceil(edge + below + scrollBar));
}

function boxOf(node: Node): DOMRect | undefined {
  if (node instanceof Element) {
    const box = node.getBoundingClientRect();
    const { position } = getComputedStyle(node);
    // Laid over the frame, it would be taller at each report.
    const fillsFrame = position !== "static" && position !== "relative" && box.height >= frameHeight();
    if (growsWithContent && fillsFrame) return new DOMRect(0, 0, box.width, VIEWPORT_HEIGHT);
    return position === "fixed" ? undefined : box;
  }
  if (!(node instanceof Text) || !node.data.trim()) return undefined;
  const range = new Range();
  range.selectNodeContents(node);
  return range.getBoundingClientRect();
}

function scheduleReport(): void {
  if (isReportDue) return;
  isReportDue = true;
  requestAnimationFrame(() => {
    isReportDue = false;
    // A frame that is not laid out has no width, and its text would seem endlessly tall.
    if (innerWidth === 0) return;
    if (growsWithContent) fixViewportHeight();
    const height = measureHeight();
    const width = document.documentElement.scrollWidth;
    if (height === reportedHeight && width === reportedWidth) return;
    post({ type: "tavo-widget-resize", height, width, first: reportedHeight === undefined });
    reportedHeight = height;
    reportedWidth = width;
  });
}

const prefetched = new Set<string>();

let shownMarkup = "";

/** Gives the scripts of the markup, which have not run yet. */
function show(html: string): HTMLScriptElement[] {
  // Whole pages have classes and styles on the elements that the frame has already.
  const parsed = new DOMParser().parseFromString(html, "text/html");
  const scripts = [...parsed.querySelectorAll("script")];
  for (const script of scripts) script.remove();
  copyAttributes(parsed.documentElement, document.documentElement);
  copyAttributes(parsed.body, document.body);
  const markup = parsed.head.innerHTML + parsed.body.innerHTML;
  // A preview that was right already does not flicker.
  if (markup !== shownMarkup) document.body.innerHTML = markup;
  shownMarkup = markup;
  if (growsWithContent) fixViewportHeight();
  return scripts;
}

function copyAttributes(from: Element, to: Element): void {
  for (const attribute of from.attributes) to.setAttributeNode(attribute.cloneNode() as Attr);
}

function update(html: string, scripts: string[] = []): void {
  show(html);
  for (const href of scripts.filter((address) => !prefetched.has(address))) {
    prefetched.add(href);
    document.head.append(
      Object.assign(document.createElement("link"), { rel: "prefetch", as: "script", href }),
    );
  }
  scheduleReport();
}

async function finalize(html: string): Promise<void> {
  for (const script of show(html)) {
    await run(script);
    scheduleReport();
  }
  // The scripts have changed what is shown.
  shownMarkup = "";
  // The frame had loaded before the scripts came: code that waits for either event would never start.
  document.dispatchEvent(new Event("DOMContentLoaded", { bubbles: true }));
  dispatchEvent(new Event("load"));
  setTimeout(scheduleReport, SETTLE_MS);
}

/** A parsed script never runs, but its copy does. Resolves when a library has loaded, or has failed to. */
function run(parsed: Element): Promise<unknown> {
  const script = document.createElement("script");
  for (const attribute of parsed.attributes) script.setAttributeNode(attribute.cloneNode() as Attr);
  script.text = parsed.textContent ?? "";
  return new Promise((resolve) => {
    for (const type of ["load", "error"]) script.addEventListener(type, resolve);
    document.body.append(script);
    if (!script.src || script.noModule) resolve(undefined);
  });
}

function followLink(event: MouseEvent): void {
  const link = event.target instanceof Element ? event.target.closest("a[*|href]") : null;
  if (!link) return;
  event.preventDefault();
  const address = link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "";
  // What is relative names no page: a widget has no others beside it.
  if (URL.canParse(address)) post({ type: "tavo-widget-link", url: new URL(address).href });
}

new MutationObserver(scheduleReport).observe(document.documentElement, {
  childList: true,
  subtree: true,
  attributes: true,
  characterData: true,
});
new ResizeObserver(scheduleReport).observe(document.documentElement);
addEventListener("load", scheduleReport);
addEventListener("click", followLink, true);
followForms();
addEventListener("keydown", ({ key }) => key === "Escape" && post({ type: "tavo-widget-escape" }));
addEventListener("message", ({ data, source }: MessageEvent<MessageToWidget | null>) => {
  // Widgets can reach each other through the page's list of frames.
  if (source !== parent) return;
  growsWithContent = !(data?.type === "widget:finalize" && data.isFullScreen);
  if (data?.type === "widget:update") update(data.html, data.scripts);
  if (data?.type === "widget:finalize") void finalize(data.html);
});
