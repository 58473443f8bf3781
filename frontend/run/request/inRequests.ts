import { MOST_IN_REQUEST } from "../../../shared/api/conversations.ts";
import { chunksOf } from "../../shell/chunksOf.ts";

/** Leaves room below the 50 MiB that the local API takes in one request. */
const MAX_CHARACTERS = 32 * 2 ** 20;

/**
 * Sends attachments in as few requests as the host's limits allow, and gives all its answers together. Once `signal` is
 * aborted it sends no further request: the conversation may be deleted by then.
 */
export async function inRequests<Attachment extends { data?: string }>(
  attachments: readonly Attachment[],
  signal: AbortSignal,
  send: (batch: Attachment[]) => Promise<Attachment[]>,
): Promise<Attachment[]> {
  const answers: Attachment[] = [];
  const batches = chunksOf(
    attachments,
    MOST_IN_REQUEST.attachments,
    MAX_CHARACTERS,
    ({ data = "" }) => data.length,
  );
  for (const batch of batches) {
    signal.throwIfAborted();
    answers.push(...(await send(batch)));
  }
  return answers;
}
