import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { conversationIndexComplete } from "../../conversations/index/conversationIndex.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { createAuxChatTab, isAuxTab } from "./createAuxChatTab.ts";

/**
 * Deletes each side chat once its tab is closed. Side chats that exist when the page starts are left over from an
 * earlier page, and are deleted at once.
 */
export async function startAuxChatLifecycle(): Promise<Stop> {
  await conversationIndexComplete();
  const { conversationIndex, deleteConversation } = useChatStore.getState();
  for (const { id, aux } of conversationIndex.values()) if (aux) deleteConversation(id);

  const seen = new Set<string>();
  const closing = new Set<string>();
  const follow = () => {
    const { snapshot, snapshotsBySession } = useBrowserPanelStore.getState();
    // The tabs of all conversations count, not only those on the screen: when the welcome page becomes a conversation,
    // its tabs move there.
    const open = new Set(
      [snapshot, ...Object.values(snapshotsBySession)]
        .flatMap(({ workbenchTabs }) => workbenchTabs.filter(isAuxTab))
        .map(({ auxConversationId }) => auxConversationId),
    );
    for (const id of [...seen].filter((each) => !open.has(each))) {
      seen.delete(id);
      deleteConversation(id);
    }
    for (const id of open) seen.add(id);
    // After a reload of the page, the host still has the tabs of side chats that have just been deleted.
    for (const { id, auxConversationId } of snapshot.workbenchTabs.filter(isAuxTab)) {
      if (closing.has(id) || useChatStore.getState().conversationIndex.has(auxConversationId)) continue;
      closing.add(id);
      command(({ closeWorkbenchTab }) => closeWorkbenchTab(id));
    }
  };
  const stops = [
    useBrowserPanelStore.subscribe(follow),
    window.__TAVOAGENT_BROWSER__?.onNewAuxChatRequest?.(() => command(createAuxChatTab)),
  ];
  follow();
  return () => {
    for (const stop of stops) stop?.();
  };
}
