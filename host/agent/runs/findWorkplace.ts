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
  /** The conversation's, which may be missing. */
  own: string;
  readMessages(): Promise<readonly ChatMessage[]>;
}

/**
 * The folder that the user has chosen for the conversation. A stranger's conversation has a folder of its own: otherwise the
 * next stranger would be told what this one has left behind, as if it were the user's.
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
  // Not on a chat platform: there the chosen folder is that of the user's own chats, too.
  const isForAll = !chatPlatform && (await readdir(chosen).catch(() => [])).length > 0;
  return { workspacePath: own, ...(isForAll && { materials: chosen }) };
}

function isStrangers(messages: readonly ChatMessage[]): boolean {
  const first = messages.find((message) => message.role === "user");
  return first !== undefined && !rightsOf(originOf(first)).hearsMemory;
}
