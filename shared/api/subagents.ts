import type { ExpertPackage } from "../experts.ts";
import type { SubagentTranscript, SubagentTranscriptLocator } from "../subagentTranscript.ts";
import { type Done, route } from "./route.ts";

export interface AgentSyncRequest {
  /** As the account's list gives them, in whichever spelling. */
  agents: (Pick<ExpertPackage, "name"> & Partial<ExpertPackage>)[];
}

/** Writes experts as definitions of the agent runtime. A run launches only those that it carries itself. */
export const syncAgents = route<AgentSyncRequest, Done>("POST", "/agents/sync");

export const readSubagentTranscript = route<
  SubagentTranscriptLocator & { conversationId: string },
  SubagentTranscript
>("GET", "/subagents/transcript");
