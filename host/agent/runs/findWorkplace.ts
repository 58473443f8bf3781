import { existsSync } from "node:fs";
import { cp, readdir } from "node:fs/promises";
import { join, relative } from "node:path";
import { makeFolder } from "../../../runtime/files/atomicFile.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { originOf, type RunRights, rightsOf } from "../../../shared/runRights.ts";
import type { Workplace } from "../../files/secretPaths.ts";
import { isInside } from "../../storage/isInside.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";

interface WorkplaceOptions {
  request: Pick<BackendChatRequest, "workspacePath" | "chatPlatform">;
  rights: RunRights;
  /** The conversation's, which may be missing. */
  own: string;
  readMessages(): Promise<readonly ChatMessage[]>;
}

/**
 * The folder that the user has chosen for the conversation. What a stranger leaves there the next one would be told as the
 * user's, so a stranger's conversation has a folder of its own.
 */
export async function findWorkplace({
  request: { workspacePath: chosen, chatPlatform },
  rights,
  own,
  readMessages,
}: WorkplaceOptions): Promise<Workplace> {
  const isNew = !existsSync(own);
  if (chosen && rights.hearsMemory && (isNew || !isStrangers(await readMessages()))) {
    return { workspacePath: chosen };
  }
  await makeFolder(own);
  if (!chosen) return { workspacePath: own };
  if (isNew) await takeAlong(await readMessages(), chosen, own);
  // All chats of a platform have one folder, the user's too.
  const isForAll = !chatPlatform && (await readdir(chosen).catch(() => [])).length > 0;
  return { workspacePath: own, ...(isForAll && { materials: chosen }) };
}

function isStrangers(messages: readonly ChatMessage[]): boolean {
  const first = messages.find((message) => message.role === "user");
  return first !== undefined && !rightsOf(originOf(first)).hearsMemory;
}

/** Conversations of earlier versions have worked in the chosen folder. */
async function takeAlong(messages: readonly ChatMessage[], from: string, to: string): Promise<void> {
  if (!isStrangers(messages)) return;
  const calls = messages.flatMap((message) =>
    message.role === "assistant" ? (message.toolCalls ?? []) : [],
  );
  const made = calls.flatMap(({ fileEffects = [] }) => fileEffects.map(({ path }) => path));
  for (const path of new Set(made)) {
    if (isInside(from, path)) await cp(path, join(to, relative(from, path))).catch(() => {});
  }
}
