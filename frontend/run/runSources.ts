import type { ExpertPackage } from "../../shared/experts.ts";
import type { McpServerConfig } from "../../shared/mcp.ts";
import type { CloudServiceAccess } from "../../shared/run.ts";
import type { ChannelPushRequest, ChannelPushResult } from "../../shared/runEvents.ts";
import type { SkillLibrary } from "./skills/SkillLibrary.ts";

/** What runs take from domains that they can do without. */
export interface RunSources {
  /** Every expert that the page knows, the default assistant included. */
  experts: () => readonly ExpertPackage[];
  skills: SkillLibrary;
  /** In the user's order, with those that are switched off. */
  mcpServers: () => Promise<readonly McpServerConfig[]>;
  /** Lists the user's chat channels for the agent, or sends its message through one. */
  pushToChannel: (request: ChannelPushRequest) => Promise<ChannelPushResult>;
  /** Absent while nobody is signed in. */
  cloudAccess: () => Promise<CloudServiceAccess | undefined>;
  /** Who is signed in, for the rating of an answer. */
  account: () => Promise<{ loginName: string; accountCode: string } | undefined>;
  /** Fails, in the user's words, when the hosted model service would refuse a run with this key. */
  prepareHostedProvider: (apiKey: string) => Promise<void>;
}

let sources: RunSources = {
  experts: () => [],
  skills: {
    prepareForRun: async () => {},
    getAvailableSkills: () => [],
    getSkill: () => undefined,
    substituteVariables: (content) => content,
  },
  mcpServers: async () => [],
  pushToChannel: async () => ({ success: false, message: "no channel is set up" }),
  cloudAccess: async () => undefined,
  account: async () => undefined,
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
