// Runs in the frame of a widget: shows the HTML that the chat's page posts, and reports its height.
import type { MessageFromWidget, MessageToWidget } from "../../shared/widgetFrame.ts";
import { followForms } from "./forms.ts";
import { fixViewportHeight, frameHeight, VIEWPORT_HEIGHT } from "./viewportHeight.ts";

/** What a widget's scripts draw after loading may need a moment to reach its final height. */
const SETTLE_MS = 100;

/** In the chat, the frame is as tall as the widget. When the widget fills the window, the frame's height is fixed. */
let growsWithContent = false;
let reportedHeight: number | undefined;
let reportedWidth = 0;
let isReportDue = false;

function post(message: MessageFromWidget): void {
  // With this option the browser itself tells the page whether the user has just acted in this frame. A widget's script
  // could lie about it.
  parent.postMessage(message, { targetOrigin: "*", includeUserActivation: true } as WindowPostMessageOptions);
}

/** Measures the body's children, since the document is never lower than the frame, which could then never shrink. */
function measureHeight(): number {
  const { paddingTop, paddingBottom, marginBottom } = getComputedStyle(document.body);
  const { top } = document.documentElement.getBoundingClientRect();
  const edge = [...document.body.childNodes]
    .map(boxOf)
    .reduce(
      (lowest, box) => (box?.height ? Math.max(lowest, box.bottom - top) : lowest),
      Number.parseFloat(paddingTop),
    );
  // If the content is wider than the frame, a horizontal scroll bar takes some of the height.
  const scrollBar = frameHeight() - document.documentElement.clientHeight;
  const below = Number.parseFloat(paddingBottom) + Number.parseFloat(marginBottom);
  return Math.max(1, Math.ceil(edge + below + scrollBar));
}

function boxOf(node: Node): DOMRect | undefined {
  if (node instanceof Element) {
    const box = node.getBoundingClientRect();
    const { position } = getComputedStyle(node);
    // An element that covers the frame would make it taller with each report, so it counts with a fixed height.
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
    // While the frame isn't laid out, it has no width, and its text would be measured as endlessly tall.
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

/** Shows the markup without its scripts and returns them, so that the caller can run them. */
function show(html: string): HTMLScriptElement[] {
  // The markup may be a whole page, whose `html` and `body` have classes and styles. Those are copied to the frame's
  // own elements.
  const parsed = new DOMParser().parseFromString(html, "text/html");
  const scripts = [...parsed.querySelectorAll("script")];
  for (const script of scripts) script.remove();
  copyAttributes(parsed.documentElement, document.documentElement);
  copyAttributes(parsed.body, document.body);
  const markup = parsed.head.innerHTML + parsed.body.innerHTML;
  // Setting the same markup again would make the widget flicker.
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
  // The scripts have changed the document, so the same markup would have to be set again.
  shownMarkup = "";
  // The frame had loaded before the widget's scripts came. Any that wait for one of these events would never start.
  document.dispatchEvent(new Event("DOMContentLoaded", { bubbles: true }));
  dispatchEvent(new Event("load"));
  setTimeout(scheduleReport, SETTLE_MS);
}

/** Scripts from `DOMParser` never run, but a copy does. Resolves when a library has loaded or failed to. */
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
  // A relative address leads nowhere, since a widget has no other pages beside it.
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
  // Other widgets can also post messages here, since they reach this frame through the page's list of frames.
  if (source !== parent) return;
  growsWithContent = !(data?.type === "widget:finalize" && data.isFullScreen);
  if (data?.type === "widget:update") update(data.html, data.scripts);
  if (data?.type === "widget:finalize") void finalize(data.html);
});
