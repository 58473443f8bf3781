/** Reads an answer's whole body. Beyond the limit it fails and ends the download: the other side decides the size. */
export async function readBody(
  answer: { body: AsyncIterable<Uint8Array> | null },
  maxBytes: number,
  refusal = `The answer is larger than ${Math.round(maxBytes / 2 ** 20)} MB`,
): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of answer.body ?? []) {
    size += chunk.length;
    if (size > maxBytes) throw new Error(refusal);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
