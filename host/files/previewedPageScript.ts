import type { PreviewedPageMessage } from "../../shared/api/files.ts";

const type: PreviewedPageMessage["type"] = "tavo-preview-link";

/**
 * Runs in a previewed page: its frame may leave for no other address, so links to the web are handed to the program.
 * Whether the user has really clicked, it learns from the browser.
 */
export const FOLLOW_LINKS = `<script>addEventListener("click", (event) => {
  const link = event.target instanceof Element && event.target.closest("a[href]");
  if (!link || !/^https?:$/.test(link.protocol) || link.origin === location.origin) return;
  event.preventDefault();
  parent.postMessage({ type: "${type}", url: link.href }, { targetOrigin: "*", includeUserActivation: true });
}, true);</script>`;
