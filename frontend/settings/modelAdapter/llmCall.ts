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
  /** Nothing else ends the waiting. */
  signal?: AbortSignal;
}

/** One plain text from the model that the user has made the default, whatever a conversation has chosen for itself. */
export async function llmCall({
  system,
  messages,
  maxTokens = 4096,
  signal,
}: LlmCall): Promise<{ text: string; isCutOff: boolean; toolCalls: never[] }> {
  const active = getActiveProviderAndModel(useSettingsStore.getState());
  if (!active) throw new Error("No active LLM provider/model configured");
  const { baseUrl, apiFormat, apiKey } = active.provider;
  // A model may think for a minute: under a name of its own it holds none of the page's other connections.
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
