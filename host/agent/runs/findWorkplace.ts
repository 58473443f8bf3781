import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { makeFolder } from "../../../runtime/files/atomicFile.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { originOf, type RunRights, rightsOf } from "../../../shared/runRights.ts";
import type { Workplace } from "../../files/secretPaths.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";

interface WorkplaceOptions {
  request: Pick<BackendChatRequest, "workspacePath" | "chatPlatform">;
  rights: RunRights;
  /** The conversation's own folder, which may not exist yet. */
  own: string;
  readMessages(): Promise<readonly ChatMessage[]>;
}

/**
 * The folder in which a run works. Usually the user has chosen it, but each stranger's conversation has a folder of its
 * own. In a shared one, the agent would think that a file left by one stranger is the user's, and tell the next
 * stranger about it.
 */
export async function findWorkplace({
  request: { workspacePath: chosen, chatPlatform },
  rights,
  own,
  readMessages,
}: WorkplaceOptions): Promise<Workplace> {
  if (chosen && rights.hearsMemory && (!existsSync(own) || !isStrangers(await readMessages()))) {
    return { workspacePath: chosen };
  }
  await makeFolder(own);
  if (!chosen) return { workspacePath: own };
  // Strangers may read what the user has put into the folder that he has chosen for the conversation. On a chat
  // platform they may not, because the user's own chats work in the same folder.
  const isForAll = !chatPlatform && (await readdir(chosen).catch(() => [])).length > 0;
  return { workspacePath: own, ...(isForAll && { materials: chosen }) };
}

function isStrangers(messages: readonly ChatMessage[]): boolean {
  const first = messages.find((message) => message.role === "user");
  return first !== undefined && !rightsOf(originOf(first)).hearsMemory;
}
