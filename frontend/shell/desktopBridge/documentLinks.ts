import { getI18n } from "../i18n/language.ts";
import { showFailure } from "../toasts/showFailure.ts";
import { openUrl } from "./shell.ts";

/** Opens the user's browser or mail program. Any other address could start a program, and is passed over. */
export function openDocumentLink(address: string): void {
  if (!/^(https?:\/\/|mailto:)/i.test(address)) return;
  openUrl(address).catch((error) => showFailure(getI18n().chat.openFailed, error));
}

/**
 * Makes the links of a shown document safe: web and mail addresses open outside of the program, and "#…" scrolls within
 * the document. Any other link is ignored, because it could run a script in our page, navigate away from it, or start a
 * program.
 */
export function guardLinks(document: HTMLElement | ShadowRoot | Document): void {
  for (const type of ["click", "auxclick"]) document.addEventListener(type, followLink, true);
}

function followLink(event: Event): void {
  // Compares the tag name: in a frame, elements are instances of that frame's own classes, and `instanceof` would fail.
  const link = event.composedPath().find((node) => /^(a|area)$/.test((node as Element).localName));
  if (!link) return;
  event.preventDefault();
  const opensMenu = (event as MouseEvent).button === 2;
  if (opensMenu) return;
  const target = (link as Element).getAttribute("href")?.trim() ?? "";
  openDocumentLink(target);
  if (!target.startsWith("#")) return;
  const place = CSS.escape(decodeURIComponent(target.slice(1)));
  const root = (link as Element).getRootNode() as Document | ShadowRoot;
  if (place) root.querySelector(`#${place}, [name="${place}"]`)?.scrollIntoView({ block: "start" });
}
