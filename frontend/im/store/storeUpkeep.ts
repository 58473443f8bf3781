import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { channelProvisioningService } from "./ChannelProvisioningService.ts";
import { useIMChannelStore } from "./channelStore.ts";
import type { IMChannel } from "./IMChannel.ts";

/** Gives every channel its platform's folder. The first folder that can't be made ends it. */
export async function synchronizeChannelWorkspaces(): Promise<void> {
  for (const channel of Object.values(useIMChannelStore.getState().channels)) await pinWorkspace(channel);
}

/** Stores the folder with the channel only where it differs, and gives its path. */
export async function pinWorkspace({ id, platform, workspacePaths }: IMChannel): Promise<string> {
  const folder = await channelProvisioningService.ensureWorkspace(platform);
  const isPinned = workspacePaths.length === 1 && workspacePaths[0] === folder;
  if (!isPinned) useIMChannelStore.getState().updateChannel(id, { workspacePaths: [folder] });
  return folder;
}

/** Lets go of chats whose conversation is gone. The index must be complete, or chats that go on would lose theirs. */
export function reconcileIMSessions(): void {
  const { conversationIndex } = useChatStore.getState();
  const { sessions, archivedSessions, removeSession, removeArchivedSession } = useIMChannelStore.getState();
  for (const [key, { conversationId }] of Object.entries(sessions)) {
    if (!conversationIndex.has(conversationId)) removeSession(key);
  }
  for (const [key, { conversationId }] of Object.entries(archivedSessions)) {
    if (!conversationIndex.has(conversationId)) removeArchivedSession(key);
  }
}
