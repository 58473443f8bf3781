const MAX_BODY_BYTES = 10 * 2 ** 20;
/** HTML pages have to declare their encoding within this many bytes. */
const DECLARED_WITHIN = 1024;

/** Reads an answer's text. If it is too large, or `deadline` fires, returns what has come so far. */
export async function readAnswer(
  answer: Response,
  deadline?: AbortSignal,
): Promise<{ text: string; isWhole: boolean }> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  let isWhole = true;
  try {
    for await (const chunk of answer.body ?? []) {
      chunks.push(chunk);
      size += chunk.length;
      isWhole = size <= MAX_BODY_BYTES;
      if (!isWhole) break;
    }
  } catch (error) {
    if (!deadline?.aborted) throw error;
    isWhole = false;
  }
  const bytes = Buffer.concat(chunks).subarray(0, MAX_BODY_BYTES);
  return { text: decode(bytes, answer.headers.get("content-type") ?? ""), isWhole };
}

/** Decodes the text by the encoding that the server's header names, else by the one that the page itself declares. */
function decode(bytes: Buffer, contentType: string): string {
  const start = bytes.toString("latin1", 0, DECLARED_WITHIN);
  const [, declared = "utf-8"] =
    /charset\s*=\s*["']?([\w.:-]+)/i.exec(contentType) ??
    /<meta[^>]+charset\s*=\s*["']?([\w.:-]+)/i.exec(start) ??
    /^<\?xml[^>]+encoding\s*=\s*["']([\w.:-]+)/i.exec(start) ??
    [];
  try {
    return new TextDecoder(declared).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}
