const MAX_BODY_BYTES = 10 * 2 ** 20;
/** Pages must declare their encoding this early. */
const DECLARED_WITHIN = 1024;

/** The answer's text, or what of it has come when it grows too large or the signal fires. */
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

/** By the encoding that the server declares, else the page itself. */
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
