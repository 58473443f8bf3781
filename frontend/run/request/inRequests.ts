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
  for (const batch of batchesOf(attachments)) {
    signal.throwIfAborted();
    answers.push(...(await send(batch)));
  }
  return answers;
}

function batchesOf<Attachment extends { data?: string }>(attachments: readonly Attachment[]): Attachment[][] {
  const batches: Attachment[][] = [];
  let size = 0;
  for (const attachment of attachments) {
    const batch = batches.at(-1);
    const length = attachment.data?.length ?? 0;
    size += length;
    if (batch && batch.length < MAX_ATTACHMENTS && size <= MAX_CHARACTERS) batch.push(attachment);
    else {
      batches.push([attachment]);
      size = length;
    }
  }
  return batches;
}
