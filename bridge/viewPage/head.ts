import { listen, report } from "./frame.ts";

/** Reports a page's title and icon whenever they change, since the browser doesn't. */
export function watchHead(): void {
  let title = "";
  let icon = "";
  const tell = () => {
    if (document.title !== title) {
      title = document.title;
      report({ kind: "title", title });
    }
    // While the page loads, it may still name an icon, so don't report the usual "/favicon.ico" yet.
    if (document.readyState === "loading") return;
    const named = document.querySelector<HTMLLinkElement>('link[rel~="icon" i][href]')?.href;
    const url = named ?? (location.protocol.startsWith("http") ? `${location.origin}/favicon.ico` : "");
    if (url === icon) return;
    icon = url;
    report({ kind: "icon", url });
  };
  const observer = new MutationObserver(watch);
  function watch(): void {
    observer.observe(document, { childList: true });
    if (document.documentElement) observer.observe(document.documentElement, { childList: true });
    if (document.head) {
      observer.observe(document.head, {
        subtree: true,
        childList: true,
        characterData: true,
        attributeFilter: ["href"],
      });
    }
    tell();
  }
  listen("DOMContentLoaded", watch);
  watch();
}
