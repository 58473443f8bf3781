import { runAside } from "../../../runtime/aside/runAside.ts";

const PAGE_LIMIT_MS = 30_000;

/**
 * Reads the PDF in another thread, which can be ended in the middle of a page. That is necessary, because two kilobytes
 * may unpack to gigabytes.
 */
export async function extractPdf(bytes: Uint8Array, pageLimitMs = PAGE_LIMIT_MS): Promise<string> {
  const limit = { ms: pageLimitMs, message: "PDF 内容过多，无法提取正文" };
  const worker = new URL("./pdfWorker.ts", import.meta.url);
  return runAside(worker, new Uint8Array(bytes), { limit });
}
