import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { channelProvisioningService } from "./ChannelProvisioningService.ts";
import { useIMChannelStore } from "./channelStore.ts";
import type { IMChannel } from "./IMChannel.ts";

/** Gives every channel the folder of its platform. Fails at the first folder that can't be created. */
export async function synchronizeChannelWorkspaces(): Promise<void> {
  for (const channel of Object.values(useIMChannelStore.getState().channels)) await pinWorkspace(channel);
}

/** Creates the folder of the channel's platform, and makes it the channel's only folder. Returns its path. */
export async function pinWorkspace({ id, platform, workspacePaths }: IMChannel): Promise<string> {
  const folder = await channelProvisioningService.ensureWorkspace(platform);
  const isPinned = workspacePaths.length === 1 && workspacePaths[0] === folder;
  if (!isPinned) useIMChannelStore.getState().updateChannel(id, { workspacePaths: [folder] });
  return folder;
}

/**
 * Removes the chats whose conversation no longer exists. The conversation index must be complete by then, or existing
 * conversations would lose their chats.
 */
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
