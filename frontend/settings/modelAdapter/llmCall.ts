import { callModel } from "../../../shared/api/models.ts";
import type { AnswerOf, ApiEnvelope } from "../../../shared/api/route.ts";
import { apiHeaders, getApiBaseAs } from "../../shell/api/localApi.ts";
import { getActiveProviderAndModel } from "../providers/providerSelection.ts";
import { useSettingsStore } from "../settingsStore.ts";

const SHOWN_DETAIL = 200;

export interface LlmCall {
  system: string;
  messages: { role: "user" | "assistant"; content: string }[];
  /** 4096 when absent. */
  maxTokens?: number;
  /** Cancels the call. There is no other time limit. */
  signal?: AbortSignal;
}

/** Gets one text from the user's default model. A model that is chosen for a single conversation is not used. */
export async function llmCall({
  system,
  messages,
  maxTokens = 4096,
  signal,
}: LlmCall): Promise<{ text: string; isCutOff: boolean; toolCalls: never[] }> {
  const active = getActiveProviderAndModel(useSettingsStore.getState());
  if (!active) throw new Error("No active LLM provider/model configured");
  const { baseUrl, apiFormat, apiKey } = active.provider;
  // A model may think for a minute. The host name "models" has connections of its own, so this call does not occupy one
  // of the six that the browser allows for the page's other calls.
  const response = await fetch(getApiBaseAs("models") + callModel.path, {
    method: callModel.method,
    headers: apiHeaders(),
    body: JSON.stringify({
      provider: { baseUrl, apiFormat },
      apiKey,
      model: active.modelId,
      system,
      messages,
      maxTokens,
    }),
    signal,
  });
  if (!response.ok) {
    const detail = (await response.text().catch(() => "")).slice(0, SHOWN_DETAIL);
    const status = `LLM call failed: ${response.status} ${response.statusText}`;
    throw new Error(detail ? `${status} — ${detail}` : status);
  }
  const envelope: ApiEnvelope<AnswerOf<typeof callModel>> = await response.json();
  if (!envelope.success) throw new Error(envelope.error?.message || "LLM call failed");
  const { text = "", isCutOff = false } = envelope.data ?? {};
  return { text, isCutOff, toolCalls: [] };
}
