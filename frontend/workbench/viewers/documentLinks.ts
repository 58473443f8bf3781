import { openUrl } from "../../shell/desktopBridge/shell.ts";
import { createLogger } from "../../shell/logging/logger.ts";

const log = createLogger("preview");

/**
 * Links of a document open in the user's browser or mail program, and lead to places in the document. Any other could
 * run a script in our page, leave it, or start a program.
 */
export function guardLinks(document: HTMLElement | ShadowRoot): void {
  for (const type of ["click", "auxclick"]) document.addEventListener(type, followLink, true);
}

function followLink(event: Event): void {
  const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement);
  if (!link) return;
  event.preventDefault();
  const target = link.getAttribute("href") ?? "";
  if (target.startsWith("#")) {
    const root = link.getRootNode() as Document | ShadowRoot;
    root.getElementById(decodeURIComponent(target.slice(1)))?.scrollIntoView({ block: "start" });
  } else if (/^(https?:\/\/|mailto:)/i.test(target)) {
    openUrl(target).catch((error) => log.warn("A link could not be opened", error));
  }
}
