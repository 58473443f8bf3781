import { type ExpertPackage, expertPackageNormalizer } from "../../../shared/experts.ts";
import { Failure } from "../../../shared/failures/Failure.ts";
import { type ConversationExecutionMode, normalizeConversationExecutionMode } from "../../../shared/run.ts";

export type ConversationExecutionStrategy = { kind: "general" } | { kind: "expert"; expert: ExpertPackage };

/**
 * Decides whether the general assistant or an expert answers a conversation. If it is bound to an expert that is
 * missing, the run fails: the general assistant never takes his place.
 */
export class ConversationExecutionStrategyResolver {
  resolve(
    mode: ConversationExecutionMode | undefined,
    experts: readonly ExpertPackage[] = [],
  ): ConversationExecutionStrategy {
    const binding = boundExpert(mode, experts);
    if (!binding) return { kind: "general" };
    const { name, expert } = binding;
    if (!expert) {
      throw new Failure("experts.unavailable", { name });
    }
    if (!canAnswer(expert)) {
      throw new Failure("experts.withoutPrompt", { name });
    }
    return { kind: "expert", expert };
  }
}

/** The expert to whom a conversation is bound; undefined for a conversation with the general assistant. */
export function boundExpert(
  value: ConversationExecutionMode | undefined,
  experts: readonly ExpertPackage[] = [],
): { name: string; expert: ExpertPackage | undefined } | undefined {
  const mode = normalizeConversationExecutionMode(value);
  if (mode.kind === "general") return undefined;
  const { expertId, expertName } = mode;
  const expert = experts
    .map((record) => expertPackageNormalizer.normalize(record))
    .find((known) => known.expertId === expertId || (expertName && known.name === expertName));
  return { name: expertName ?? expertId, expert };
}

export function canAnswer({ systemPrompt }: ExpertPackage): boolean {
  return typeof systemPrompt === "string" && systemPrompt.trim() !== "";
}
