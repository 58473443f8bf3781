import { runAside } from "../../../runtime/aside/runAside.ts";

const PAGE_LIMIT_MS = 30_000;

/** Aside, so that it can be ended in the middle of a page: two kilobytes can unpack to gigabytes. */
export async function extractPdf(bytes: Uint8Array, pageLimitMs = PAGE_LIMIT_MS): Promise<string> {
  const limit = { ms: pageLimitMs, message: "PDF 内容过多，无法提取正文" };
  const worker = new URL("./pdfWorker.ts", import.meta.url);
  return runAside(worker, new Uint8Array(bytes), { limit });
}
