import { chunksOf } from "../../shell/chunksOf.ts";

/** The host takes no more in one request; the size leaves room below the API's limit for a body. */
const MAX_ATTACHMENTS = 64;
const MAX_CHARACTERS = 32 * 2 ** 20;

/**
 * Sends attachments in as few requests as the host takes them in, and gives its answers together. None goes out after
 * the signal: the conversation may be deleted by then.
 */
export async function inRequests<Attachment extends { data?: string }>(
  attachments: readonly Attachment[],
  signal: AbortSignal,
  send: (batch: Attachment[]) => Promise<Attachment[]>,
): Promise<Attachment[]> {
  const answers: Attachment[] = [];
  const batches = chunksOf(attachments, MAX_ATTACHMENTS, MAX_CHARACTERS, ({ data = "" }) => data.length);
  for (const batch of batches) {
    signal.throwIfAborted();
    answers.push(...(await send(batch)));
  }
  return answers;
}
