import { DEFAULT_ASSISTANT_NAMES, type ExpertPackage } from "../../../shared/experts.ts";

/** Which experts the general assistant may delegate to. */
export class ChatExpertRoutingPolicy {
  resolve(
    candidates: readonly ExpertPackage[],
    disabledAgentNames: readonly string[] = [],
  ): { availableAgents: ExpertPackage[] } {
    const firstOfEachName = new Map<string, ExpertPackage>();
    for (const expert of candidates) {
      if (!firstOfEachName.has(expert.name)) firstOfEachName.set(expert.name, expert);
    }
    const excluded = new Set([...DEFAULT_ASSISTANT_NAMES, ...disabledAgentNames]);
    return {
      availableAgents: [...firstOfEachName.values()].filter(
        ({ name, systemPrompt }) => !excluded.has(name) && systemPrompt?.trim(),
      ),
    };
  }
}
