import { type ExpertPackage, isDefaultAssistantAgent } from "../../../shared/experts.ts";
import { type ConversationExecutionMode, normalizeConversationExecutionMode } from "../../../shared/run.ts";
import { format, getI18n } from "../../shell/i18n/language.ts";

/** Who answers a run. */
export interface RunIdentity {
  executionMode: ConversationExecutionMode;
  /** The expert that the conversation is bound to. */
  expert?: ExpertPackage;
  /** The bound expert alone, or else the default assistant and the experts to whom it may delegate. */
  agents: readonly ExpertPackage[];
}

export class ConversationRunIdentityResolver {
  /** Throws, with a message for the user, when the bound expert cannot answer: nobody else may answer in its place. */
  resolve(
    mode: ConversationExecutionMode | undefined,
    allExperts: readonly ExpertPackage[],
    routedExperts: readonly ExpertPackage[],
  ): RunIdentity {
    const bound = normalizeConversationExecutionMode(mode);
    if (bound.kind === "general") {
      return { executionMode: bound, agents: withDefaultAssistant(allExperts, routedExperts) };
    }
    const { expertId, expertName } = bound;
    const expert = allExperts.find((known) => known.expertId === expertId || known.name === expertName);
    const { expertNotLoaded, expertMissingSystemPrompt } = getI18n().runtime.conversation;
    const fail = (text: string) => new Error(format(text, { name: expertName ?? expertId }));
    if (!expert) throw fail(expertNotLoaded);
    if (!expert.systemPrompt?.trim()) throw fail(expertMissingSystemPrompt);
    return {
      executionMode: { kind: "expert", expertId: expert.expertId, expertName: expert.name },
      expert,
      agents: [expert],
    };
  }
}

/** Adds the default assistant to the experts, since the host reads its instructions from this list. */
function withDefaultAssistant(
  allExperts: readonly ExpertPackage[],
  routedExperts: readonly ExpertPackage[],
): readonly ExpertPackage[] {
  const assistant = allExperts.find(isDefaultAssistantAgent);
  const isRouted = routedExperts.some(({ name }) => name === assistant?.name);
  return assistant && !isRouted ? [assistant, ...routedExperts] : routedExperts;
}
