import { chunksOf } from "../../shell/chunksOf.ts";
import { installSharedAttachments } from "../outputs/outputSnapshots.ts";
import { flushConversationWrites, flushIndex, migrateConversation } from "../storage/conversationStorage.ts";
import { RetryingTask } from "../storage/RetryingTask.ts";
import { SavingNotice } from "../storage/SavingNotice.ts";
import type { ConversationImport } from "./readImport.ts";
import { MAX_REQUEST_BYTES, type ShareBundle } from "./ShareBundle.ts";

type Attachments = ShareBundle["attachments"];

interface ImportWatcher {
  /** The user may delete the conversation while it waits. */
  isWanted: () => boolean;
  onFilesInstalled: () => void;
}

/** Has the host store an imported conversation: messages, index, files. It tries until that is done, and says so meanwhile. */
export function storeImport(
  { conversation, attachments }: ConversationImport,
  { isWanted, onFilesInstalled }: ImportWatcher,
): void {
  const { id } = conversation;
  const requests = inRequests(attachments);
  const notice = new SavingNotice();
  const store = async () => {
    // The conversation's writer tells of its own failures.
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

/** The files of a full bundle are more than the host takes at once. */
function inRequests(attachments: Attachments): Attachments[] {
  const files = Object.entries(attachments)
    .map((entry) => ({ entry, size: JSON.stringify(entry).length }))
    // A file beyond this size could never be sent, and would hold up the others for ever.
    .filter(({ size }) => size <= MAX_REQUEST_BYTES);
  const requests = chunksOf(files, Infinity, MAX_REQUEST_BYTES, ({ size }) => size);
  return requests.map((request) => Object.fromEntries(request.map(({ entry }) => entry)));
}
