import { LLMError } from "../../../runtime/models/types.ts";
import type { ProviderConfig } from "../../../shared/providers.ts";
import { RuntimeAIAdapter } from "../modelAdapter/RuntimeAIAdapter.ts";
import { firstChatModel } from "./chatModels.ts";
import { friendlyFailure, inWords } from "./friendlyError.ts";

const LONGER_ANSWER = 2000;

export interface HealthResult {
  success: boolean;
  latencyMs: number;
  /** The reason for the user. Set only after a failure. */
  error?: string;
  errorCode?: LLMError["code"];
  statusCode?: number;
}

/** Asks one of the provider's models for the shortest answer there is. Never throws. */
export async function checkProviderHealth(provider: ProviderConfig): Promise<HealthResult> {
  const model = firstChatModel(provider.models) ?? provider.models[0];
  if (!model) return { success: false, latencyMs: 0, error: inWords("models.noModel") };
  const start = performance.now();
  const latencyMs = () => Math.round(performance.now() - start);
  const { apiKey, baseUrl } = provider;
  const greet = (limits: { maxTokens: number; temperature?: number }) =>
    new RuntimeAIAdapter(provider).chat(
      [{ id: "0", role: "user", content: "Hi", timestamp: Date.now() }],
      { model: model.id, apiKey, baseUrl, ...limits },
      () => {},
    );
  try {
    await greet({ maxTokens: 1, temperature: 0 }).catch((error) => {
      if (!(error instanceof LLMError) || error.statusCode !== 400) throw error;
      // Status 400: models that think before they answer may refuse a limit of one token.
      return greet({ maxTokens: LONGER_ANSWER });
    });
    return { success: true, latencyMs: latencyMs() };
  } catch (error) {
    const failure = { success: false, latencyMs: latencyMs(), error: friendlyFailure(error) };
    if (!(error instanceof LLMError)) return failure;
    return { ...failure, errorCode: error.code, statusCode: error.statusCode };
  }
}

/** A test's result as fields of the provider's record. Without a result the provider counts as not tested. */
export function statusOf(
  result: HealthResult | null,
): Pick<ProviderConfig, "status" | "statusLatency" | "statusMessage"> {
  if (!result) return { status: "unchecked" };
  return result.success
    ? { status: "verified", statusLatency: result.latencyMs, statusMessage: undefined }
    : { status: "failed", statusMessage: result.error };
}
