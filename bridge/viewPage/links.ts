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
  // The browser would open a tab that names no opener, and ask the server before anyone could stop it.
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

  // The browser's own menu would open where nobody sees it, and take the input from then on.
  listen("contextmenu", (event) => afterPage(event, () => event.preventDefault()));

  if (window !== window.top) return;
  (window as { navigation?: EventTarget }).navigation?.addEventListener("navigate", (event) => {
    const { destination, downloadRequest } = event as NavigateEvent;
    if (destination.sameDocument || downloadRequest !== null || isViewAddress(destination.url)) return;
    event.preventDefault();
    // Pages offer what they have put together themselves in this way, too.
    if (destination.url.startsWith("blob:")) download(destination.url);
  });
}
