import { isViewAddress } from "../../shared/webViews.ts";
import { afterPage, listen, report } from "./frame.ts";

interface NavigateEvent extends Event {
  destination: { url: string; sameDocument: boolean };
  downloadRequest: string | null;
}

function download(url: string): void {
  const link = Object.assign(document.createElement("a"), { href: url, download: "" });
  document.documentElement.append(link);
  link.click();
  link.remove();
}

export function watchLinks(): void {
  // Reports links that are to open in a new tab. If the browser opened the tab itself, it would not tell from which
  // view, and would load the address before the host could stop it.
  const openElsewhere = (event: MouseEvent) => {
    const wantsTab =
      event.button === 1 || (event.button === 0 && (event.ctrlKey || event.metaKey || event.shiftKey));
    const link = event
      .composedPath()
      .find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
    if (!wantsTab || !link?.href || link.hasAttribute("download")) return;
    afterPage(event, () => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (event.isTrusted) report({ kind: "open", url: link.href });
    });
  };
  listen("click", openElsewhere);
  listen("auxclick", openElsewhere);

  // The headless browser would open its context menu where nobody sees it, and the menu would take all further input.
  listen("contextmenu", (event) => afterPage(event, () => event.preventDefault()));

  if (window !== window.top) return;
  (window as { navigation?: EventTarget }).navigation?.addEventListener("navigate", (event) => {
    const { destination, downloadRequest } = event as NavigateEvent;
    if (destination.sameDocument || downloadRequest !== null || isViewAddress(destination.url)) return;
    event.preventDefault();
    // Pages offer files that they have made themselves by going to a `blob:` address, so this becomes a download.
    if (destination.url.startsWith("blob:")) download(destination.url);
  });
}
