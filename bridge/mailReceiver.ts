// Runs in the frame of a mail: shows the markup that the page posts, and tells it what the user does there.
import type { MessageFromMailFrame, MessageToMailFrame } from "../shared/mailFrame.ts";

/** Styles for the dark theme would draw white words on our white paper. */
const DARK_ONLY = /\(\s*prefers-color-scheme\s*:\s*dark\s*\)/gi;

const post = (message: MessageFromMailFrame) => parent.postMessage(message, "*");

addEventListener("message", ({ source, data }: MessageEvent<MessageToMailFrame>) => {
  if (source !== parent) return;
  const mail = new DOMParser().parseFromString(data.html.replace(DARK_ONLY, "(max-width: 0)"), "text/html");
  // A refresh could put another page in the mail's place.
  for (const refresh of mail.querySelectorAll("meta[http-equiv]")) refresh.remove();
  const root = document.adoptNode(mail.documentElement);
  // Inherited, so whatever the mail says about its own text holds over it.
  root.style.cssText ||= `font: 14px/1.6 ${data.fontFamily}; padding: 8px 12px`;
  document.documentElement.replaceWith(root);
});

/** A link, a drawn one too, would put its page in the mail's place; one to a place in the mail leads there. */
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
