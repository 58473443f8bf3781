import type { PreviewedPageMessage } from "../../shared/api/files.ts";

const link: PreviewedPageMessage["type"] = "tavo-preview-link";
const incomplete: PreviewedPageMessage["type"] = "tavo-preview-incomplete";

/**
 * Runs at the end of a previewed page: its frame may leave for no other address, so links to the web are handed to the
 * program, which asks the user. What the page itself would load from the web stays away, and a report without its chart
 * library is an empty box: so the program hears of that, too.
 */
export const PREVIEWED_PAGE_SCRIPT = `<script>(() => {
  const isFromWeb = ({ protocol, origin }) => /^https?:$/.test(protocol) && origin !== location.origin;
  addEventListener("click", (event) => {
    const link = event.target instanceof Element && event.target.closest("a[href]");
    if (!link || !isFromWeb(link)) return;
    event.preventDefault();
    parent.postMessage({ type: "${link}", url: link.href }, { targetOrigin: "*", includeUserActivation: true });
  }, true);
  const parts = document.querySelectorAll("script[src], img[src], iframe[src]");
  if ([...parts].some(({ src }) => URL.canParse(src) && isFromWeb(new URL(src))))
    parent.postMessage({ type: "${incomplete}" }, "*");
})()</script>`;
