import { useWorkspaceStore } from "../../../conversations/workspace/workspaceStore.ts";
import { runSources } from "../../../run/runSources.ts";

/** The experts that a text can mention with "@name", and their avatars; "" for an expert without one. */
export let agentAvatars: ReadonlyMap<string, string> = new Map();

/**
 * Loads the experts once the user begins to write. This also loads the workspace's skills, for which the first message
 * would otherwise have to wait.
 */
export async function learnAgentAvatars(): Promise<void> {
  const experts = await runSources().experts(useWorkspaceStore.getState().currentPath);
  agentAvatars = new Map(experts.map(({ name, avatar = "" }) => [name, avatar.trim()]));
}
