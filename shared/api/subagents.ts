import type { ExpertPackage } from "../experts.ts";
import type { SubagentTranscript, SubagentTranscriptLocator } from "../subagentTranscript.ts";
import { type Done, route } from "./route.ts";

export interface AgentSyncRequest {
  /** As they come from the account's list. Their members may have older names. */
  agents: (Pick<ExpertPackage, "name"> & Partial<ExpertPackage>)[];
}

/** Stores experts as agents that the runtime can launch. A run still launches only those that its own request names. */
export const syncAgents = route<AgentSyncRequest, Done>("POST", "/agents/sync");

export const readSubagentTranscript = route<
  SubagentTranscriptLocator & { conversationId: string },
  SubagentTranscript
>("GET", "/subagents/transcript");
