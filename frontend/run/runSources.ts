import type { ExpertPackage } from "../../shared/experts.ts";
import type { McpServerConfig } from "../../shared/mcp.ts";
import type { CloudServiceAccess } from "../../shared/run.ts";
import type { ChannelPushRequest, ChannelPushResult } from "../../shared/runEvents.ts";
import type { SkillDefinition } from "../../shared/skills/SkillDefinition.ts";

/** What runs take from domains that they can do without. */
export interface RunSources {
  /** Every expert of a workspace, the default assistant included. A slow source is waited for only for the `needed` one. */
  experts: (workspacePath: string | null, needed?: string) => Promise<readonly ExpertPackage[]>;
  /** Every skill of a workspace, also those that are switched off. */
  skills: (workspacePath: string | null) => Promise<readonly SkillDefinition[]>;
  /** In the user's order, with those that are switched off. */
  mcpServers: () => Promise<readonly McpServerConfig[]>;
  /** Lists the user's chat channels for the agent, or sends its message through one. */
  pushToChannel: (request: ChannelPushRequest) => Promise<ChannelPushResult>;
  /** Absent while nobody is signed in. */
  cloudAccess: () => Promise<CloudServiceAccess | undefined>;
  /** Who is signed in, for the rating of an answer. */
  account: () => Promise<{ loginName: string; accountCode: string } | undefined>;
  /** The files that the user has changed and not saved. */
  unsavedFiles: () => string[];
  /** Whether tasks run by themselves for as long as the program does. */
  hasScheduledTasks: () => boolean;
  /** Fails, in the user's words, when the hosted model service would refuse a run with this key. */
  prepareHostedProvider: (apiKey: string) => Promise<void>;
}

let sources: RunSources = {
  experts: async () => [],
  skills: async () => [],
  mcpServers: async () => [],
  pushToChannel: async () => ({ success: false, message: "no channel is set up" }),
  cloudAccess: async () => undefined,
  account: async () => undefined,
  unsavedFiles: () => [],
  hasScheduledTasks: () => false,
  prepareHostedProvider: async () => {},
};

export function runSources(): RunSources {
  return sources;
}

/** Each domain puts in its own when the page starts; the answer takes it out again. */
export function provideToRuns(provided: Partial<RunSources>): () => void {
  const before = sources;
  sources = { ...sources, ...provided };
  return () => {
    sources = before;
  };
}
