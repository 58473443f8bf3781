import type { RunConfiguration } from "../../../shared/run.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { runSources } from "../runSources.ts";

/**
 * The MCP servers chosen for the conversation, even those that are switched off in the settings. Without a choice, all
 * that are switched on.
 */
export async function getConversationMcpServers(
  conversationId: string,
): Promise<NonNullable<RunConfiguration["mcpServers"]>> {
  const servers = await runSources().mcpServers();
  const chosen = useChatStore.getState().conversations[conversationId]?.enabledMCPServers;
  const selected = chosen?.length
    ? chosen.flatMap((name) => servers.find((server) => server.name === name) ?? [])
    : servers.filter(({ enabled }) => enabled !== false);
  return selected
    .filter(({ name, url, command }) => name && (url || command))
    .map(({ enabled: _, internal: __, ...server }) => server);
}
