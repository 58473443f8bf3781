import type { PreviewedPageMessage } from "../../shared/api/files.ts";

const link: PreviewedPageMessage["type"] = "tavo-preview-link";
const incomplete: PreviewedPageMessage["type"] = "tavo-preview-incomplete";

/**
 * Runs at the end of each previewed page. The page's frame may not go to another address, so a click on a link to the
 * web is reported to the program, which asks the user. The page can't load anything from the web either, and a report
 * may be an empty box without its chart library: so that is reported as well.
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
