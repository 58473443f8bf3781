import { chunksOf } from "../../shell/chunksOf.ts";
import { installSharedAttachments } from "../outputs/outputSnapshots.ts";
import { flushConversationWrites, flushIndex, migrateConversation } from "../storage/conversationStorage.ts";
import { RetryingTask } from "../storage/RetryingTask.ts";
import { SavingNotice } from "../storage/SavingNotice.ts";
import type { ConversationImport } from "./readImport.ts";
import { MAX_REQUEST_BYTES, type ShareBundle } from "./ShareBundle.ts";

type Attachments = ShareBundle["attachments"];

interface ImportWatcher {
  /** False once the user has deleted the conversation, whose files may still be waiting to be stored. */
  isWanted: () => boolean;
  onFilesInstalled: () => void;
}

/**
 * Has the host store an imported conversation: messages, index entry, files. It tries until that is done, and tells the
 * user when it keeps failing.
 */
export function storeImport(
  { conversation, attachments }: ConversationImport,
  { isWanted, onFilesInstalled }: ImportWatcher,
): void {
  const { id } = conversation;
  const requests = inRequests(attachments);
  const notice = new SavingNotice();
  const store = async () => {
    // This stands outside of the `try`, as the writer of the messages itself tells the user when it fails.
    await flushConversationWrites(id);
    try {
      await flushIndex();
      for (; requests[0] && isWanted(); requests.shift()) {
        await installSharedAttachments(id, requests[0]);
        onFilesInstalled();
      }
      notice.settled();
    } catch (error) {
      notice.failed(error as Error);
      throw error;
    }
  };
  migrateConversation(conversation).catch(() => {});
  new RetryingTask(store, 0).schedule();
}

/** Spreads the files over several requests: those of a large bundle are more than the host takes at once. */
function inRequests(attachments: Attachments): Attachments[] {
  const files = Object.entries(attachments)
    .map((entry) => ({ entry, size: JSON.stringify(entry).length }))
    // A file beyond this size could never be sent, and the others would wait for it for ever.
    .filter(({ size }) => size <= MAX_REQUEST_BYTES);
  const requests = chunksOf(files, Infinity, MAX_REQUEST_BYTES, ({ size }) => size);
  return requests.map((request) => Object.fromEntries(request.map(({ entry }) => entry)));
}
