import type { ExpertPackage } from "../../shared/experts.ts";
import type { McpServerConfig } from "../../shared/mcp.ts";
import type { CloudServiceAccess } from "../../shared/run.ts";
import type { ChannelPushRequest, ChannelPushResult } from "../../shared/runEvents.ts";
import type { SkillDefinition } from "../../shared/skills/SkillDefinition.ts";

/**
 * What a run needs from features such as skills or the account. Each source has a default, for when its feature is
 * missing.
 */
export interface RunSources {
  /**
   * Every expert of a workspace, the default assistant included. `needed` is the name or id of one that must be among
   * them: only for that one does the call wait until a slow service has answered.
   */
  experts: (workspacePath: string | null, needed?: string) => Promise<readonly ExpertPackage[]>;
  /** Every skill of a workspace, including those that are switched off. */
  skills: (workspacePath: string | null) => Promise<readonly SkillDefinition[]>;
  /** All MCP servers in the user's order, including those that are switched off. */
  mcpServers: () => Promise<readonly McpServerConfig[]>;
  /** Lists the user's chat channels for the agent, or sends its message through one. */
  pushToChannel: (request: ChannelPushRequest) => Promise<ChannelPushResult>;
  /** Gives undefined while nobody is signed in. */
  cloudAccess: () => Promise<CloudServiceAccess | undefined>;
  /** Who is signed in. This is sent along when the user rates an answer. */
  account: () => Promise<{ loginName: string; accountCode: string } | undefined>;
  /** Files that the user has edited in the window and not saved yet. */
  unsavedFiles: () => string[];
  /** Whether there are scheduled tasks, which stop running when the user quits the program. */
  hasScheduledTasks: () => boolean;
  /** Throws, with a message for the user, when the hosted model service would refuse a run with this key. */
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

/**
 * Each feature calls this when the page starts, with the sources that it provides. Returns the function that takes them
 * out again.
 */
export function provideToRuns(provided: Partial<RunSources>): () => void {
  const before = sources;
  sources = { ...sources, ...provided };
  return () => {
    sources = before;
  };
}
