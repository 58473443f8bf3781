import { join } from "node:path";
import { once } from "../../shared/once.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import type { AgentContext, ChatRuns } from "./createChatRuns.ts";
import type { BackendChatRunner } from "./runs/BackendChatRunner.ts";
import { chatRoutes } from "./runs/chatRoutes.ts";
import { agentRoutes } from "./subagents/agentRoutes.ts";

export interface Agent extends HostDomain {
  /** For runs that another program, such as a code editor, begins without using the API. */
  runner(): Promise<BackendChatRunner>;
  /** Ends the background work of a conversation whose folder is about to be deleted. */
  endConversation(conversationId: string): Promise<void>;
}

/** The agent that answers chats. Its code is large, so it is only loaded when it is first needed. */
export function createAgent(context: AgentContext): Agent {
  const { folders } = context.conversations;
  const agentsFolder = join(context.agentDirectory, "agents");
  let loaded: ChatRuns | undefined;
  const chatRuns = once(async () => {
    const { createChatRuns } = await import("./createChatRuns.ts");
    loaded = createChatRuns(context, agentsFolder);
    return loaded;
  });

  async function prepareSubagents(): Promise<void> {
    const [{ initRuntimeSubagentAgents }, { settleLostRuns }] = await Promise.all([
      import("./subagents/initRuntimeSubagentAgents.ts"),
      import("../../runtime/extensions/subagents/runStatus.ts"),
    ]);
    await initRuntimeSubagentAgents(agentsFolder, context.homeStateDirectory);
    await settleLostRuns(folders.subagentRuns);
  }

  return {
    runner: async () => (await chatRuns()).runner,
    async endConversation(conversationId) {
      await loaded?.subagents.stop(folders.agentSession(conversationId));
    },
    routes(api) {
      chatRoutes(chatRuns)(api);
      agentRoutes(agentsFolder)(api);
    },
    start: prepareSubagents,
    stop: async () => void (await Promise.all([context.runs.stopAll(), loaded?.subagents.stop()])),
  };
}
