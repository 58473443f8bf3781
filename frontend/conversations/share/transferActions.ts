import { readFile } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { conversationOf, emptyHistory } from "../chat/addedMessages.ts";
import { type ChatStateAccess, withChangedOutputs } from "../chat/chatState.ts";
import { buildMeta } from "../index/buildMeta.ts";
import { sanitizeLoadedMessages } from "../messages/loadedMessages.ts";
import { listSnapshots, readSnapshotBytes } from "../outputs/outputSnapshots.ts";
import { loadMessages } from "../storage/conversationStorage.ts";
import { useWorkspaceStore } from "../workspace/workspaceStore.ts";
import type { BundleOutputs } from "./buildShareBundle.ts";
import { readImport } from "./readImport.ts";
import type { ShareBundle } from "./ShareBundle.ts";
import { storeImport } from "./storeImport.ts";

/**
 * Exports and imports conversations. The exports give null for a conversation that does not exist, and fail when its
 * messages cannot be read, rather than export only a part.
 */
export function transferActions({ getState, setState }: ChatStateAccess) {
  const storedMessages = async (id: string) => sanitizeLoadedMessages(await loadMessages(id));

  return {
    /** The whole record as JSON, with nothing removed. */
    async exportConversation(id: string): Promise<string | null> {
      const { conversationIndex, conversations, historyWindows } = getState();
      const entry = conversationIndex.get(id);
      if (!entry) return null;
      const record = conversations[id] ?? conversationOf(entry);
      const messages = historyWindows[id]?.hasMore === false ? record.messages : await storedMessages(id);
      return JSON.stringify({ ...record, messages }, null, 2);
    },

    async exportConversationForShare(id: string): Promise<ShareBundle | null> {
      const entry = getState().conversationIndex.get(id);
      if (!entry) return null;
      const [{ buildShareBundle }, messages, entries, home] = await Promise.all([
        import("./buildShareBundle.ts"),
        storedMessages(id),
        listSnapshots(id),
        homeDir(),
      ]);
      const read: BundleOutputs["read"] = ({ snapshotRelPath, originalPath }) =>
        snapshotRelPath ? readSnapshotBytes(id, snapshotRelPath) : readFile(originalPath).catch(() => null);
      return buildShareBundle(entry, messages, { entries, read }, home);
    },

    /**
     * Opens an exported conversation, as JSON or as a share bundle, as a new one and gives its id. For any other text
     * it gives null and changes nothing.
     */
    importConversation(text: string): string | null {
      const imported = readImport(text);
      if (!imported) return null;
      const { conversation } = imported;
      const { id } = conversation;
      setState((state) => ({
        conversations: { ...state.conversations, [id]: conversation },
        conversationIndex: new Map(state.conversationIndex).set(id, buildMeta(conversation)),
        historyWindows: { ...state.historyWindows, [id]: emptyHistory },
        activeConversationId: id,
      }));
      useWorkspaceStore.getState().setWorkspace(conversation.workspacePath);
      storeImport(imported, {
        isWanted: () => getState().conversationIndex.has(id),
        onFilesInstalled: () => setState((state) => withChangedOutputs(state, id)),
      });
      return id;
    },
  };
}
