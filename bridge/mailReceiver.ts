// Runs in the frame that shows a mail: puts in the mail's HTML, which the page posts, and reports the links and Escape
// keys that the user presses.
import type { MessageFromMailFrame, MessageToMailFrame } from "../shared/mailFrame.ts";

/** A mail's styles for the dark theme make its text white, but the frame always has white paper. */
const DARK_ONLY = /\(\s*prefers-color-scheme\s*:\s*dark\s*\)/gi;

const post = (message: MessageFromMailFrame) => parent.postMessage(message, "*");

addEventListener("message", ({ source, data }: MessageEvent<MessageToMailFrame>) => {
  if (source !== parent) return;
  const mail = new DOMParser().parseFromString(data.html.replace(DARK_ONLY, "(max-width: 0)"), "text/html");
  // A `meta` refresh could replace the mail with another page.
  for (const refresh of mail.querySelectorAll("meta[http-equiv]")) refresh.remove();
  const root = document.adoptNode(mail.documentElement);
  // Set on the root element, so whatever styles the mail has for its own text take precedence.
  root.style.cssText ||= `font: 14px/1.6 ${data.fontFamily}; padding: 8px 12px`;
  document.documentElement.replaceWith(root);
});

/**
 * A followed link would replace the mail with its page, so the window's page opens it elsewhere. One to an anchor in
 * the mail scrolls there.
 */
function followLink(event: MouseEvent): void {
  event.preventDefault();
  const link = event
    .composedPath()
    .find((node) => node instanceof Element && /^(a|area)$/.test(node.localName));
  if (!link || event.button === 2) return;
  const target = (link as Element).getAttribute("href")?.trim() ?? "";
  if (target.startsWith("#")) leadTo(target.slice(1));
  else post({ type: "tavo-mail-link", url: target });
}

function leadTo(anchor: string): void {
  const place = CSS.escape(decodeURIComponent(anchor));
  if (place) document.querySelector(`#${place}, [name="${place}"]`)?.scrollIntoView({ block: "start" });
}

for (const type of ["click", "auxclick"] as const) addEventListener(type, followLink, true);
addEventListener("keydown", ({ key }) => key === "Escape" && post({ type: "tavo-mail-escape" }));
