import { useWorkspaceStore } from "../../../conversations/workspace/workspaceStore.ts";
import { runSources } from "../../../run/runSources.ts";

/** By name, the experts that a text may mention; an expert without an avatar has the empty text. */
export let agentAvatars: ReadonlyMap<string, string> = new Map();

/** It makes the page look for the workspace's skills too, so that a first message need not wait for them. */
export async function learnAgentAvatars(): Promise<void> {
  const experts = await runSources().experts(useWorkspaceStore.getState().currentPath);
  agentAvatars = new Map(experts.map(({ name, avatar = "" }) => [name, avatar.trim()]));
}
