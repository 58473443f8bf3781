import type { ExpertPackage } from "../../shared/experts.ts";
import type { McpServerConfig } from "../../shared/mcp.ts";
import type { CloudServiceAccess } from "../../shared/run.ts";
import type { SkillLibrary } from "./skills/SkillLibrary.ts";

/** What runs take from domains that they can do without. */
export interface RunSources {
  /** Every expert that the page knows, the default assistant included. */
  experts: () => readonly ExpertPackage[];
  skills: SkillLibrary;
  /** In the user's order, with those that are switched off. */
  mcpServers: () => readonly McpServerConfig[];
  /** Absent while nobody is signed in. */
  cloudAccess: () => Promise<CloudServiceAccess | undefined>;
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
  mcpServers: () => [],
  cloudAccess: async () => undefined,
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
